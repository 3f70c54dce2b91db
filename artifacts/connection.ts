/** What the app and the program that an agent starts agree on. */

/** On the command line: the program only offers tools, and no app opens. */
export const ADAPTER_SWITCH = '--zelto-artifacts-mcp'
export const CONNECTION_NAME = 'zelto-artifacts-chat'
/** Names the file with the address of the tools and the key to them. */
export const CONNECTION_VARIABLE = 'ZELTO_ARTIFACTS_CONNECTION'
