import { ENVIRONMENTS, STAGE_ALIAS, type EnvironmentKey } from '../../common/settings.ts'

export type Environment = { key: EnvironmentKey; label: string; baseUrl: string; aliases: readonly string[] }

/** In the order of the login screen; the first is its default. */
export const environments: readonly Environment[] = [
  { key: 'stage', label: 'Stage', baseUrl: ENVIRONMENTS.stage, aliases: [STAGE_ALIAS] },
  { key: 'dev', label: 'Dev', baseUrl: ENVIRONMENTS.dev, aliases: [] },
  { key: 'prod', label: 'Produksjon', baseUrl: ENVIRONMENTS.prod, aliases: [] },
]

export function environmentFor(baseUrl: string): Environment | null {
  return environments.find(row => row.baseUrl === baseUrl || row.aliases.includes(baseUrl)) ?? null
}

/** Every address under which the environment of a base URL answers; an unknown base URL stands for itself. */
export function environmentAliases(baseUrl: string): string[] {
  const environment = environmentFor(baseUrl)
  return environment ? [environment.baseUrl, ...environment.aliases] : [baseUrl]
}

export function sameEnvironment(url: string, baseUrl: string): boolean {
  const origin = originOf(url)
  return origin !== null && environmentAliases(baseUrl).some(address => originOf(address) === origin)
}

function originOf(url: string): string | null {
  if (!URL.canParse(url)) return null
  const { origin } = new URL(url)
  // Every address on a scheme without hosts has the origin "null"; they have nothing in common.
  return origin === 'null' ? null : origin
}
