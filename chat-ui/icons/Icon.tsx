import { createContext, memo, use, type ComponentType, type ReactNode } from 'react'
import { hasGlyph, iconGlyphs, type IconName } from './glyphs.ts'
import { LineIcon, type LineIconName } from './LineIcon.tsx'

export type IconComponent = ComponentType<{ size: number; color: string }>
export type IconTable = Readonly<Record<string, IconComponent>>

const IconContext = createContext<IconTable>({})

/** Says how the icons below it look. The pages of the desktop hand it `iconComponents`. */
export function IconProvider({ icons, children }: { icons: IconTable; children: ReactNode }) {
  return <IconContext value={icons}>{children}</IconContext>
}

type IconProps = {
  /** Also takes names that a server sent and that we may not know. */
  name: IconName | (string & {})
  size?: number
  color?: string
}

export const Icon = memo(function Icon({ name, size = 20, color = 'currentColor' }: IconProps) {
  const icons = use(IconContext)
  const Drawing = Object.hasOwn(icons, name) ? icons[name] : undefined
  if (Drawing) return <Drawing size={size} color={color} />
  const line = Object.hasOwn(lineIcons, name) ? lineIcons[name] : undefined
  if (line) return <LineIcon name={line} size={size} color={color} />
  return (
    <span
      aria-hidden
      style={{
        display: 'block',
        flexShrink: 0,
        minWidth: size,
        height: Math.round(size * 1.2),
        color,
        fontSize: size * 0.95,
        lineHeight: `${Math.round(size * 1.2)}px`,
        textAlign: 'center',
      }}
    >
      {hasGlyph(name) ? iconGlyphs[name] : ''}
    </span>
  )
})

const lineIcons: Record<string, LineIconName> = {
  chats: 'chat',
  inbox: 'mail',
  meet: 'video',
  nuvra: 'spark',
  admin: 'admin',
  search: 'search',
  menu: 'menu',
  back: 'back',
  send: 'send',
  close: 'close',
  video: 'video',
}
