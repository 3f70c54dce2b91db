import type { CreditAction } from '../../chat-core/credit/creditStore.ts'
import { CardStep, type CardStepProps } from '../cards/CardStep.tsx'
import { ReasonField, type Reason, type ReasonFieldProps } from '../cards/ReasonField.tsx'
import type { CreditStep } from './useStep.ts'

export type ReasonStepProps = Omit<CardStepProps, 'isBusy' | 'onSubmit' | 'onCancel'> & Pick<ReasonFieldProps, 'label' | 'reasons'> & {
  step: CreditStep
  /** What the button says while the call runs. */
  busyTitle: string
  reason: Reason
  onReason: (reason: Reason) => void
  /** What the button does. */
  action: CreditAction
  /** It is done, or there is nothing left to do. */
  onOver: () => void
  onClose: () => void
}

/** Asks before something about a customer changes, and for the reason, which the books keep. */
export function ReasonStep({
  step, submit, busyTitle, label, reasons, reason, onReason, action, onOver, onClose, children, ...props
}: ReasonStepProps) {
  return (
    <CardStep
      {...props}
      submit={step.isBusy ? { ...submit, title: busyTitle } : submit}
      isBusy={step.isBusy}
      onSubmit={() => void step.act(action).then(isOver => isOver && onOver())}
      onCancel={() => {
        onClose()
        step.clearError()
      }}
    >
      {children}
      <ReasonField
        label={label}
        reasons={reasons}
        value={reason}
        disabled={step.isBusy}
        onChange={changed => {
          onReason(changed)
          step.clearError()
        }}
      />
    </CardStep>
  )
}
