/*
 * Fills a vault with made-up entries: a bakery's, a haulier's, and some that are personal or the
 * platform's. Each goes through the inner `add`, which completes it with defaults, stores it with
 * a freshly drawn value and writes half a year of events for it. Shares come last. The ids are
 * fixed, so tests can ask for an entry directly, and a second run on the same database would fail
 * on the primary key.
 */
import type { Core, Example } from '../../core/core.ts'
import { newSecret } from '../../core/secrets.ts'
import { createEntries, type Entry, type Level } from './entries.ts'

type Sample = Partial<Entry> & { secret_id: string; name: string; owner: string }

const DAY_MS = 86_400_000

/** The values are drawn here and stand nowhere else: nothing that somebody could mistake for a real password. */
export function vaultSample(core: Core, { email }: Example): void {
  const { clock, db } = core
  const entries = createEntries(core)
  const ago = (days: number) => clock.now() - days * DAY_MS

  // `owner` is taken out here because `entries.add` makes a column of every key it gets, and the
  // table has none by that name.
  function add({ owner, ...given }: Sample) {
    const begun = clock.iso(ago(182))
    const changed = clock.iso(ago(12))
    // `given` is spread last so that an entry's own words win over the defaults: `alarm` gets
    // `step_up` 1, while `kortterminal` keeps 0.
    const entry: Entry = {
      company: '', scope: 'company', owner_email: email(owner), secret_type: 'password', username: '', target_url: '',
      notes: '', tags: '', visibility: 'team', allow_reveal: 1, agent_enabled: 0, rotation_locked: 0, step_up: 0,
      status: 'active', source: 'manual', created_at: begun, updated_at: changed, last_rotated_at: changed, ...given,
    }
    entries.add(entry, newSecret())
    // For entries that the team doesn't see, such as the private `regnskap`, the owner stands in
    // the log as the one who showed it.
    const colleague = entry.scope === 'company' && entry.visibility === 'team' ? 'Marte' : owner
    // An empty name stays empty, for an event without a person. Leaving out `kind` gives `human`,
    // since the default in `entries.log` also steps in for undefined.
    const log = (days: number, action: string, name: string, kind?: string) =>
      entries.log(entry.secret_id, action, name && email(name), { kind, at: ago(days) })
    // Written oldest first, since the audit sorts by id and not by time.
    log(182, 'created', owner)
    log(160, 'revealed', colleague)
    log(121, 'reveal_denied', colleague)
    log(90, 'exported_to_backup', '', 'system')
    log(61, 'agent_used', 'Nuvra', 'agent')
    log(33, 'revealed', colleague)
    log(12, 'rotated', owner)
    if (entry.status === 'disabled') log(11, 'disabled', owner)
  }

  // Writes the row directly, so these shares leave no event.
  const share = (id: string, name: string, level: Level) =>
    db.run('INSERT INTO vault_shares (secret_id, grantee_email, level) VALUES (?, ?, ?)', id, email(name), level)

  // Several of these carry a case that the tests lean on: `fraktnokkel` has showing switched off,
  // `alarm` wants step-up, `gammelt-nett` is disabled and `temperatur` has its rotation locked.
  const bakery: Sample[] = [
    {
      secret_id: 'kortterminal', name: 'Kortterminalen i butikken', owner: 'Åse', username: 'butikk-1',
      notes: 'Trengs når terminalen er startet på nytt.', tags: 'butikk,kasse',
    },
    {
      secret_id: 'mollebestilling', name: 'Bestilling hos mølla', owner: 'Ragnhild', username: 'innkjop@solbakken.example',
      target_url: 'https://bestilling.molla.example/', tags: 'mel,innkjøp', agent_enabled: 1,
    },
    {
      secret_id: 'fraktnokkel', name: 'Fraktnøkkel', owner: 'Ingrid', secret_type: 'api_key', allow_reveal: 0,
      agent_enabled: 1, target_url: 'https://frakt.example/api', notes: 'Nuvra bestiller frakt med den.', tags: 'frakt',
    },
    {
      secret_id: 'alarm', name: 'Alarmen i bakeriet', owner: 'Ingrid', secret_type: 'other', step_up: 1,
      notes: 'Koden for hele huset. Vaktselskapet ringer etter to feil.',
    },
    { secret_id: 'gammelt-nett', name: 'Trådløst nett (gammelt)', owner: 'Jonas', username: 'Solbakken', status: 'disabled' },
    {
      secret_id: 'temperatur', name: 'Temperaturmåling i kjølerom', owner: 'Jonas', secret_type: 'token',
      rotation_locked: 1, source: 'kjolerom', target_url: 'https://kjolerom.example/',
    },
    {
      secret_id: 'regnskap', name: 'Regnskapsarkivet', owner: 'Hanne', username: 'hanne.dahl', visibility: 'private',
      notes: 'Hanne har koden om noe haster.',
    },
  ]
  const haulier: Sample[] = [
    { secret_id: 'bompenger', name: 'Bompenger', owner: 'Tariq', username: 'fjordfrakt', target_url: 'https://bom.example/' },
    { secret_id: 'drivstoff', name: 'Drivstoffkortene', owner: 'Nora', secret_type: 'other', notes: 'Samme kode for alle bilene.' },
    {
      secret_id: 'fartsskriver', name: 'Fartsskriverportalen', owner: 'Bjørn', username: 'verksted',
      target_url: 'https://fartsskriver.example/', tags: 'bil,kontroll',
    },
  ]
  const own: Sample[] = [
    { secret_id: 'ingrid-bank', name: 'Kodebrikken på kontoret', owner: 'Ingrid', scope: 'personal', secret_type: 'other' },
    { secret_id: 'ingrid-leverandor', name: 'Leverandørportalen', owner: 'Ingrid', scope: 'personal', username: 'ingrid.aune' },
    { secret_id: 'sms-avsender', name: 'SMS-avsenderen', owner: 'Ingrid', scope: 'platform', secret_type: 'api_key' },
    {
      secret_id: 'varselnokkel', name: 'Nøkkelen for varsler', owner: 'Ingrid', scope: 'platform', secret_type: 'token',
      agent_enabled: 1,
    },
  ]
  for (const entry of bakery) add({ company: 'solbakken', ...entry })
  for (const entry of haulier) add({ company: 'fjordfrakt', ...entry })
  // These get no company and keep the empty default.
  for (const entry of own) add(entry)
  // The entry is private, so a colleague who doesn't own it has no level at all without a share.
  share('regnskap', 'Ingrid', 'view')
  share('kortterminal', 'Daniel', 'reveal')
}
