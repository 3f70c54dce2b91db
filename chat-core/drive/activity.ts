/*
 * Writes an event of the drive as a short Norwegian sentence: who did it, then a phrase looked up
 * by the action. An event without an actor's name is told of "Noen".
 */
import type { DriveActivityEvent } from '../api/driveRecords.ts'

const phrases: Readonly<Record<string, string>> = {
  'file.upload': 'lastet opp',
  'file.create': 'lastet opp',
  'file.get': 'så på dokumentet',
  'file.versions': 'så versjonene',
  'file.import': 'hentet fra dokumenthuben',
  'grant.access': 'åpnet via delt tilgang',
  'file.version': 'lastet opp en ny versjon',
  'file.version_promote': 'gjorde en eldre versjon gjeldende',
  'file.rename': 'ga nytt navn',
  'file.update': 'endret',
  'file.move': 'flyttet',
  'file.trash': 'la i papirkurven',
  'file.restore': 'gjenopprettet',
  'file.content': 'åpnet',
  'file.download': 'lastet ned',
  'file.share_to_chat': 'delte i en samtale',
  'file.favorite': 'la til som favoritt',
  'file.unfavorite': 'fjernet favoritt',
  'grant.create': 'ga tilgang',
  'grant.revoke': 'fjernet tilgang',
  'file.import_hub': 'hentet fra dokumenthuben',
  'file.to_inbox': 'sendte til dokumentinnboksen',
}

/** "Jonas Berg flyttet". What a newer server tells of stands there in its own words. */
export function driveActivityText({ action, actor_label: actor }: DriveActivityEvent): string {
  // An action that isn't in the table loses its prefix and its underscores: "file.add_note"
  // becomes "add note". `Object.hasOwn` keeps names that objects inherit from passing as phrases.
  const phrase = Object.hasOwn(phrases, action)
    ? phrases[action]
    : action.replace(/^[a-z]+\./, '').replaceAll('_', ' ')
  return `${actor || 'Noen'} ${phrase}`
}
