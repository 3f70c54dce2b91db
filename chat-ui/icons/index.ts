export { Icon, IconProvider, type IconComponent, type IconTable } from './Icon.tsx'
export { hasGlyph, iconGlyphs, type IconName } from './glyphs.ts'
export { iconComponents } from './iconComponents.tsx'
export { LineIcon, type LineIconName } from './LineIcon.tsx'
