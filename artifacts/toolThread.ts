/** The thread itself: built to a file of its own, which the desktop process starts. */
import { parentPort } from 'node:worker_threads'
import { serveTools } from './serveTools.ts'

serveTools(parentPort!)
