import { voucherWebUrl } from '../../chat-core/vouchers/texts.ts'
import { useOpenLink } from '../openLink.ts'
import { useStores } from '../stores.tsx'

/** Opens the web's workbench, at this voucher when there is one. */
export function useOpenVoucherOnWeb(): (doc?: string) => void {
  const { chat, vouchers } = useStores()
  const openLink = useOpenLink()
  return doc => {
    const { company, status } = vouchers.getState()
    const baseUrl = chat.getState().session?.baseUrl
    if (baseUrl) void openLink(voucherWebUrl(baseUrl, company, doc, status))
  }
}
