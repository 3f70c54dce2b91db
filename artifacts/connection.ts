/** What the app and the program that an agent starts agree on. */

/** On the command line: the program only offers tools, and no app opens. */
export const ADAPTER_SWITCH = '--zelto-artifacts-mcp'
export const CONNECTION_NAME = 'zelto-artifacts-chat'
/** Names the file with the address of the tools and the key to them. */
export const CONNECTION_VARIABLE = 'ZELTO_ARTIFACTS_CONNECTION'
/** Names a call, so that its agent can take it back: a connection that ends may only mean that the agent has nothing more to ask. */
export const CALL_HEADER = 'x-zelto-call'
/** Whoever doesn't hear what became of a change would else make it twice. */
export const MAY_HAVE_ARRIVED = 'Les siden på nytt før du gjentar en endring: den kan ha kommet fram.'
