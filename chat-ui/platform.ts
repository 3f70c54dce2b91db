export function isMacPlatform({ userAgent, userAgentData }: Platform = navigator): boolean {
  return /mac|iphone|ipad/i.test(userAgentData?.platform || userAgent)
}

/** The desktops of Linux. Android calls itself Linux, too. */
export const isLinuxDesktop = ({ userAgent }: Platform = navigator): boolean => userAgent.includes('X11')

type Platform = { userAgent: string; userAgentData?: { platform?: string } }
