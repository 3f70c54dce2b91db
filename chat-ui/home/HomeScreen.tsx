import styles from './HomeScreen.module.css'

/** Stands beside the conversation list while no conversation is open. */
export function HomeScreen() {
  return <div className={styles.screen}>Velg en samtale</div>
}
