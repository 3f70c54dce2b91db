import { openCacheDatabase } from './cacheDatabase.ts'

/** The page's database. It opens while the rest of the page's code is still being read, so import it first. */
export const cacheDatabase = openCacheDatabase()
void cacheDatabase?.get('')
