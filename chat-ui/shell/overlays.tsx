import { Fragment, type ComponentType } from 'react'
import type { Overlay } from '../../chat-core/shell/shell.ts'
import { useKeys } from '../kit/index.ts'
import { useShell, useStores } from '../stores.tsx'
import { AccountMenu } from './AccountMenu.tsx'

type Kind = Overlay['kind']

/** The props of the component that draws an overlay: what it was shown with, and how it goes away. */
export type OverlayProps<K extends Kind> = Omit<Extract<Overlay, { kind: K }>, 'kind'> & { onClose: () => void }

/** Which component draws which overlay. `show` of one that isn't here yet shows nothing. */
const views: { [K in Kind]?: ComponentType<OverlayProps<K>> } = {
  accountMenu: AccountMenu,
}

/** Whether the overlay has a component, so that nothing leads to one that isn't built. */
export const isOffered = (kind: Kind) => kind in views

/** Everything that lies over the frame, the newest on top. Escape closes one after the other. */
export function Overlays() {
  const overlays = useShell(state => state.overlays)
  return overlays.map(overlay => <OverlayView key={overlay.kind} overlay={overlay} />)
}

function OverlayView({ overlay }: { overlay: Overlay }) {
  const { shell } = useStores()
  const close = () => shell.getState().close(overlay.kind)
  const View = views[overlay.kind] as ComponentType<Overlay & { onClose: () => void }> | undefined
  // What the overlay itself opens, and a `Sheet` that it draws itself with, stand above this and are asked first.
  useKeys({ Escape: close }, { active: View !== undefined, modal: true })
  return <Fragment>{View && <View {...overlay} onClose={close} />}</Fragment>
}
