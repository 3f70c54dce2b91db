/*
 * Cleans the HTML of a mail, wraps it as a page and shows it in a sandboxed iframe. While remote
 * content is held back the page carries a content policy; allowing pictures builds it again
 * without the policy and mounts a new iframe. A layout effect waits for the frame's document and
 * hands it to watchFrame, through which links to open come back to the app.
 */
import { useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import {
  hasRemoteMailContent, mailContentPolicyMeta, mailFrameStyle, safeMailHref, wrapMailHtml,
} from '../../../chat-core/mail/html.ts'
import { Icon } from '../../icons/index.ts'
import { Text, TextButton, useFocusKept } from '../../kit/index.ts'
import { useOpenLink } from '../../openLink.ts'
import { fontStacks } from '../../theme/theme.ts'
import { cleanMail } from './cleanMail.ts'
import styles from './MailHtmlFrame.module.css'
import { watchFrame } from './watchFrame.ts'

/** A stranger's HTML, as it was meant. It runs nothing, and asks for its pictures only when the person wants them. */
export function MailHtmlFrame({ html, subject }: { html: string; subject: string }) {
  const openLink = useOpenLink()
  const [isAllowed, setIsAllowed] = useState(false)
  const mail = useMemo(() => cleanMail(html), [html])
  const isRemote = useMemo(() => mail.loadsRemote || hasRemoteMailContent(html), [mail, html])
  const isBlocked = isRemote && !isAllowed
  const page = wrapMailHtml(mail.html, (isBlocked ? mailContentPolicyMeta : '') + mailFrameStyle(fontStacks.body))
  const whole = useRef<HTMLDivElement>(null)
  const box = useRef<HTMLDivElement>(null)
  const frame = useRef<HTMLIFrameElement>(null)
  useFocusKept(whole)

  const open = useEffectEvent((address: string) => void openLink(address))
  useLayoutEffect(() => {
    const element = frame.current!
    let watched: Document | null = null
    let stop = () => {}
    const watch = () => {
      // Both the polling and the load event end up here, and one document must be watched only
      // once. A new html changes srcDoc in the same iframe; then load brings another document, and
      // the old watcher is stopped first.
      if (element.contentDocument === watched) return
      stop()
      watched = element.contentDocument
      stop = watchFrame(element, box.current!, { openLink: address => open(address), safeHref: safeMailHref })
    }
    // The mail can be pressed long before the last of its pictures is there.
    let frameRequest = 0
    // An iframe can start out with an empty about:blank document, so the look is repeated each
    // frame until the srcdoc page is there and past its loading state.
    const look = () => {
      const page = element.contentDocument
      if (page?.URL === 'about:srcdoc' && page.readyState !== 'loading') watch()
      else frameRequest = requestAnimationFrame(look)
    }
    look()
    element.addEventListener('load', watch)
    return () => {
      cancelAnimationFrame(frameRequest)
      element.removeEventListener('load', watch)
      stop()
    }
  }, [isBlocked])

  // The sandbox needs allow-same-origin for contentDocument to be readable from here; without it
  // the value would be null and the polling would go on until unmount.
  return (
    <div ref={whole} tabIndex={-1} className={styles.whole}>
      {isBlocked && (
        <div className={styles.notice}>
          <Icon name="image" size={16} />
          <Text size="meta" tone="muted" className={styles.text}>Bilder fra avsenderen er ikke lastet.</Text>
          <TextButton onPress={() => setIsAllowed(true)}>Vis bilder</TextButton>
        </div>
      )}
      <div ref={box} className={styles.box}>
        <iframe
          key={String(isBlocked)}
          ref={frame}
          className={styles.frame}
          aria-label={subject || 'E-post'}
          sandbox="allow-same-origin allow-popups allow-popups-to-escape-sandbox"
          srcDoc={page}
        />
      </div>
    </div>
  )
}
