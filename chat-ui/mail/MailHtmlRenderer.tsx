import { createContext, use, type ReactNode } from 'react'

export type MailHtmlRenderer = (html: string, subject: string) => ReactNode

const RendererContext = createContext<MailHtmlRenderer | null>(null)

/** Lets a host draw HTML mail. Without one, people read the text of it. */
export function MailHtmlRendererProvider({ render, children }: { render: MailHtmlRenderer; children: ReactNode }) {
  return <RendererContext value={render}>{children}</RendererContext>
}

export const useMailHtmlRenderer = () => use(RendererContext)
