import type { ShellStore } from '../shell/shell.ts'
import type { BankStore } from './bankStore.ts'

/** Shows a payment in Pay, wherever in the app somebody asks for it, and whichever company it belongs to. */
export function openPayment(
  { bank, shell }: { bank: BankStore; shell: ShellStore },
  { company, id }: { company: string; id: string },
): void {
  void bank.getState().openPayment(id, { company })
  shell.getState().setTab('pay')
}
