import { use, useId } from 'react'
import { useStore } from 'zustand'
import { stepPlace, type CreditAction } from '../../chat-core/credit/creditStore.ts'
import { cardScopeContext } from '../cards/useBegun.ts'
import { useStores } from '../stores.tsx'
import { useToldHere } from '../useToldHere.ts'

export type CreditStep = ReturnType<typeof useStep>

/** A step of this card that changes something about a customer, and how far its call has come. */
export function useStep(name: string, company: string, customerNo: string) {
  const { credit } = useStores()
  const own = useId()
  const key = `${use(cardScopeContext) ?? own} ${name}`
  useToldHere(stepPlace(key))
  const { isBusy = false, error } = useStore(credit, state => state.steps[key]) ?? {}
  return {
    isBusy,
    error,
    /** Answers whether the step is over. */
    act: (action: CreditAction) => credit.getState().act(key, company, customerNo, action),
    clearError: () => credit.getState().clearError(key),
  }
}
