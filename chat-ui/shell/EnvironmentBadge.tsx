import { environmentFor } from '../../chat-core/api/environments.ts'
import { classes } from '../kit/index.ts'
import { useChat } from '../stores.tsx'
import styles from './EnvironmentBadge.module.css'

/** Tells which server the person works on, so that nobody tries something out in production. */
export function EnvironmentBadge() {
  const baseUrl = useChat(state => state.session?.baseUrl ?? '')
  if (!baseUrl) return null
  const isProduction = environmentFor(baseUrl)?.key === 'prod'
  return <span className={classes(styles.badge, isProduction && styles.production)}>{environmentName(baseUrl)}</span>
}

/** An address outside our environments stands for itself. */
export const environmentName = (baseUrl: string) =>
  environmentFor(baseUrl)?.label ?? baseUrl.replace(/^https?:\/\//, '')
