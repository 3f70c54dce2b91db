/** The permissions of a file that its owner alone may read. On Windows they say nothing about that. */
export const OWNER_ALONE = process.platform === 'win32' ? 0o666 : 0o600
