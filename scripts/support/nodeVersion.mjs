/** Read before anything else: an older Node fails at whatever it doesn't know, in words that help nobody. */
import { readFileSync } from 'node:fs'

const { engines } = JSON.parse(readFileSync(new URL('../../package.json', import.meta.url), 'utf8'))
const needed = engines.node.replace('>=', '')
const [major, minor] = needed.split('.').map(Number)
const [itsMajor, itsMinor] = process.versions.node.split('.').map(Number)
if (itsMajor < major || (itsMajor === major && itsMinor < minor)) {
  console.error(`Zelto Chat needs Node ${needed} or newer. This is ${process.versions.node}.`)
  process.exit(1)
}
