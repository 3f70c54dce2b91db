import { openPayment } from '../chat-core/bank/opening.ts'
import { openDriveFile } from '../chat-core/drive/opening.ts'
import { useOpenLink } from './openLink.ts'
import { useStores, type Stores } from './stores.tsx'

/** Something that a section of the app can show by itself. `url` is where it stands on the web. */
export type Thing = { kind: 'payment' | 'document' | 'artifact' | 'post'; company: string; id: string; url: string }

type Opener = (stores: Stores, thing: Thing) => void

/** What each section opens. A kind without a line here leads to the web. */
const openers: Partial<Record<Thing['kind'], Opener>> = {
  document: (stores, { id }) => openDriveFile(stores, id),
  payment: openPayment,
  post: ({ feedRequests }, { company, id }) =>
    feedRequests.getState().request({ company, wall: '', postId: id }),
}

export function useOpenThing(): (thing: Thing) => void {
  const stores = useStores()
  const openLink = useOpenLink()
  return thing => {
    const opener = openers[thing.kind]
    if (opener) opener(stores, thing)
    else void openLink(thing.url)
  }
}
