export function isMacPlatform({ userAgent, userAgentData }: Platform = navigator): boolean {
  return /mac|iphone|ipad/i.test(userAgentData?.platform || userAgent)
}

type Platform = { userAgent: string; userAgentData?: { platform?: string } }
