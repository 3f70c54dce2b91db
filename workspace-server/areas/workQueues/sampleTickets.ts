/*
 * Fills the ticket tables for one company: three tickets written by hand, then a numbered run of
 * plain ones. A ticket and its events are separate rows tied by the ticket id, so each add is
 * followed by write or ask. Pictures are stored as files first, and the event row keeps the
 * reference.
 */
import type { Core, Example } from '../../core/core.ts'
import { photo } from '../../sample/files.ts'

const HOUR = 3_600_000

const SUBJECTS = [
  'Når kommer pakken?', 'Feil størrelse på esken', 'Vil bestille til bryllup', 'Kvittering mangler', 'Gavekort som ikke virker',
  'Bytte hentested', 'Ros til dere', 'Kaken var tørr',
]

/** Forty tickets in each state. The one about the broken cake has everything that a ticket can hold. */
export function sampleTickets({ clock, db, files }: Core, { size, email }: Example): void {
  const now = clock.now()
  const ago = (hours: number) => clock.iso(now - hours * HOUR)
  // Status text and is_open come from the same flag, so they can't disagree. What more leaves out
  // is passed as undefined.
  const add = (id: string, subject: string, hours: number, isOpen: boolean, owner: string | null, more: {
    priority?: string
    threadErrors?: object
    replyReason?: string
  } = {}) =>
    db.run(
      `INSERT INTO tickets (hubspot_ticket_id, company, subject, priority, status, is_open, owner, hubspot_updated_at,
         thread_errors, reply_reason) VALUES (?, 'solbakken', ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      subject,
      more.priority,
      isOpen ? 'Venter på oss' : 'Lukket',
      isOpen,
      owner,
      ago(hours),
      more.threadErrors && JSON.stringify(more.threadErrors),
      more.replyReason,
    )
  // Events are read back in the order they were written, so the calls for one ticket must go from
  // oldest to newest. Without a picture, no file is stored.
  const write = (id: string, event: object, picture?: string) =>
    db.run(
      'INSERT INTO ticket_events (ticket_id, event, file, file_name) VALUES (?, ?, ?, ?)',
      id,
      JSON.stringify(event),
      picture && files.store(photo(picture, 0.1).bytes, picture, 'image/png'),
      picture,
    )
  // The event id is made of ticket and hours, so two questions on one ticket need different hours.
  const ask = (id: string, from: string, hours: number, body: string, picture?: string) =>
    write(id, { id: `${id}:${hours}`, kind: 'message', direction: 'incoming', from, at: ago(hours), body }, picture)

  const [ingrid, marte] = [email('Ingrid'), email('Marte')]
  const broken = '70001'
  // The age of 1 hour is that of the last message below, which keeps the ticket's place in the
  // list in step with its history.
  add(broken, 'Kake knust i posten', 1, true, marte, { priority: 'Høy', threadErrors: { 'trad-2': 'timeout' } })
  write(broken, { id: 'b1', kind: 'event', event_type: 'TICKET_CREATED', at: ago(30) })
  write(broken, {
    id: 'b2', kind: 'message', direction: 'incoming', from: 'Torunn Giske', at: ago(30), subject: 'Kake knust i posten',
    body: '<p>Hei!</p><p>Kaken til bestemor kom i dag, og den var <b>helt knust</b>. Bildet ligger ved.</p><p>Torunn</p>',
  }, 'knust-kake.png')
  // The labels are what people read, beside the raw values. The next change has no previous value
  // at all.
  write(broken, { id: 'b3', kind: 'change', property: 'hs_ticket_priority', previous: 'LOW', previous_label: 'Lav', value: 'HIGH', value_label: 'Høy', at: ago(29) })
  write(broken, { id: 'b4', kind: 'change', property: 'hubspot_owner_id', value: '17', value_label: 'Marte Lien', at: ago(29) })
  write(broken, { id: 'b5', kind: 'note', from: 'Marte Lien', at: ago(28), body: 'Esken var for stor. Sier fra til pakkebordet.' })
  write(broken, {
    id: 'b6', kind: 'message', direction: 'outgoing', from: 'Marte Lien', at: ago(27),
    body: '<p>Kjære Torunn, så leit! Vil du ha en ny kake, eller pengene tilbake?</p>',
  })
  ask(broken, 'Torunn Giske', 1, 'En ny kake, takk. Bursdagen er på søndag.')

  add('70002', 'Levering til Fjellstua hver morgen', 3, true, ingrid, { priority: 'Middels' })
  ask('70002', 'Gunnar Stranda', 3, 'Kan dere komme et kvarter før? Gjestene spiser fra halv sju.')
  // A reply reason closes the ticket for answers, though it is open and has an owner.
  add('70003', 'Melding fra Instagram', 5, true, marte, { replyReason: 'Kunden skrev på Instagram.' })
  ask('70003', 'sulten_i_sula', 5, 'Har dere åpent på søndag?')

  const count = size === 'full' ? 40 : 32
  // Starts at 4 because 70001 to 70003 are taken. With a count of 40, numbers 4 to 40 are open,
  // which makes 40 with the three above, and 41 to 80 are closed.
  for (let number = 4; number <= 2 * count; number += 1) {
    const id = String(70_000 + number)
    const subject = SUBJECTS[number % SUBJECTS.length]!
    // The same sum dates the ticket and its question: number 4 gives 16 hours for both.
    add(id, subject, 4 + number * 3, number <= count, number % 3 === 0 ? marte : null)
    ask(id, 'Kunde i nettbutikken', 4 + number * 3, `${subject} Ordren er ${number + 1200}.`)
  }
}
