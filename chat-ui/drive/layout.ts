const workspaceWidth = 900
const inspectorWidth = 1180

/** What a window of this width has room for. */
export const filesLayoutFor = (width: number) => ({ workspace: width >= workspaceWidth, inspector: width >= inspectorWidth })
