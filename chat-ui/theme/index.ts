export { ThemeProvider, useTheme } from './ThemeProvider.tsx'
export * from './theme.ts'
