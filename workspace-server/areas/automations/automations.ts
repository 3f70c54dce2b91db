/*
 * Lets people read and change the settings of channels for notices, growth signals and morning
 * reports. A request finds the caller's seat, then the channel of the right kind, and a change
 * must pass the tests of rights and rate before the values are saved and read back. Notices can
 * also be changed by writing in the channel, through a listener on message events. Due briefs are
 * run by a chore that is registered with the core.
 */
import { ASSISTANT_EMAIL } from '../../../common/settings.ts'
import { Refusal } from '../../core/answers.ts'
import type { Seat } from '../../core/conversations.ts'
import type { Area, Call } from '../../core/core.ts'
import { readBody, seatOf, text, whole, type Body } from '../../core/request.ts'
import { BRIEF_SETTINGS, nextBrief, runBrief, runDueBriefs, runsOf, writeBrief } from './brief.ts'
import { CHANNEL_TABLES, findChannel, report, saveValues, valuesOf, type ChannelKind, type ReportingChannel } from './channels.ts'
import { GROWTH_SETTINGS, lastRun, previewOf, suggest, suggestionCard } from './growth.ts'
import { environmentNames, NOTICE_SETTINGS, readWish } from './notices.ts'
import { sampleAutomations } from './sample.ts'
import { change, controlsOf, firstValues, type Setting } from './settings.ts'

const BASE = '/api/team-chat/conversations/:id'
const MOST_A_MINUTE = 30

/** Channels in which the workspace writes by itself: notices, signals about customers, and a brief every morning. */
export const automationsArea: Area = {
  tables: CHANNEL_TABLES,
  edition: 1,

  routes(app, core) {
    const { clock, conversations, db, events, messages, people } = core
    const nameOf = (email: string | null) => (email && people.find(email)?.name) ?? null
    // The owner of the conversation may change, and so may an administrator who works in its
    // company. An administrator from elsewhere may not.
    const mayChange = ({ conversation, member }: Seat) =>
      member.role === 'owner' || (people.isAdministrator(member.email) && people.worksIn(member.email, conversation.company))

    function channelOf(kind: ChannelKind, { conversation }: Seat): ReportingChannel {
      // The kind is part of the search, so asking for the report of a notices channel gives 404.
      const channel = findChannel(db, kind, conversation.id)
      if (!channel) throw new Refusal(404, 'Denne samtalen har ingen slike innstillinger.')
      return channel
    }
    /** A channel about customers may go by the settings that hold for all; then it has none to show. */
    function ownSettings(channel: ReportingChannel): ReportingChannel {
      // Null means that the channel follows the common settings. POST to `/growth` is what gives
      // it values of its own.
      if (channel.settings === null) throw new Refusal(404, 'Kanalen bruker standardinnstillingene.')
      return channel
    }
    function requireMayChange(seat: Seat): Seat {
      if (mayChange(seat)) return seat
      const refused = 'Bare eieren av samtalen eller en selskapsadministrator kan endre dette.'
      throw new Refusal(403, refused, { detail: refused })
    }

    // Held in memory, so the count starts afresh with the process. The three kinds of channel draw
    // on the same allowance.
    const recent = new Map<string, number[]>()
    /** A person has so many changes, questions and runs a minute. */
    function countCall(me: string): void {
      // The window slides: after 30 calls within 60 seconds the next is refused until the oldest
      // has passed out of it. A refused call is not recorded, so trying again does not prolong the
      // wait.
      const calls = (recent.get(me) ?? []).filter(at => at > clock.now() - 60_000)
      if (calls.length >= MOST_A_MINUTE) throw new Refusal(429, 'For mange endringer.', { error: 'rate_limited' })
      recent.set(me, [...calls, clock.now()])
    }

    /** Saves what somebody changed in the newest settings. */
    function save(me: string, channel: ReportingChannel, settings: readonly Setting[], revision: unknown, patch: Body) {
      // Compared without conversion, so a number sent as text counts as outdated. The caller must
      // have read the settings as they stand now, or somebody else's change would be overwritten.
      if (revision !== channel.revision) {
        const late = 'Noen andre har endret innstillingene siden.'
        throw new Refusal(409, late, { detail: late })
      }
      const { changed, values } = change(settings, valuesOf(channel), patch)
      // A patch that changes nothing is not written, and does not put a new name on the settings.
      if (changed.length > 0) saveValues(db, channel.conversation_id, values, me)
      return changed
    }

    // Notices about operations

    const noticesOf = (c: Call) => {
      // Both tests count here: a seat in the channel, and the role of platform administrator.
      // Owning the conversation is not enough.
      const seat = seatOf(c, core)
      const channel = channelOf('notices', seat)
      if (!people.isAdministrator(c.var.me)) throw new Refusal(403, 'Bare en plattform-administrator kan endre dette.')
      return channel
    }
    const noticeChannel = (id: string) => {
      // Read anew from the database, so that the answer after a change shows the saved values. The
      // callers have just found the channel, which is why it is taken to exist.
      const values = valuesOf(findChannel(db, 'notices', id)!)
      return {
        menu: {
          source_hint: 'Plattformen sier fra her når noe stopper, går tregt eller er i orden igjen.',
          environment_label: environmentNames(values),
          controls: controlsOf(NOTICE_SETTINGS, values),
        },
      }
    }
    app.get('/api/team-chat/notices/:id', c => c.json({ channel: noticeChannel(noticesOf(c).conversation_id) }))
    app.patch('/api/team-chat/notices/:id', async c => {
      const channel = noticesOf(c)
      countCall(c.var.me)
      // The channel's own revision is passed in, so the test in `save` never refuses: these
      // requests carry no revision.
      const changed = save(c.var.me, channel, NOTICE_SETTINGS, channel.revision, await readBody(c))
      return c.json({ channel: noticeChannel(channel.conversation_id), changed })
    })

    events.listen(signal => {
      if (signal.kind !== 'event' || signal.event.event !== 'message') return
      const { conversation_id: id, message_seq } = signal.event
      const channel = findChannel(db, 'notices', id)
      if (!channel) return
      const conversation = conversations.find(id)!
      const { body, sender } = messages.stored(conversation, message_seq)
      // Messages from the assistant are not read as wishes, so a reply posted in its name cannot
      // set off another.
      const wish = sender === ASSISTANT_EMAIL ? null : readWish(body, valuesOf(channel))
      if (!wish) return
      // Tested after the wish is read, so ordinary talk from others gets no answer. Only an
      // attempt to change something is refused aloud.
      if (!people.isAdministrator(sender)) {
        return void report(core, conversation, { body: 'Bare en plattform-administrator kan endre hva kanalen viser.' })
      }
      if (wish.changed.length > 0) saveValues(db, id, wish.values, sender)
      // With no changes the joined text is empty, and the fallback tells that the channel already
      // stands so.
      report(core, conversation, { body: wish.changed.join('\n') || 'Ingenting å endre, kanalen står allerede slik.' })
    })

    // Signals about customers

    const growthOf = (seat: Seat) => {
      const channel = ownSettings(channelOf('growth', seat))
      const values = valuesOf(channel)
      return {
        revision: channel.revision,
        can_change: mayChange(seat),
        updated_by: nameOf(channel.updated_by),
        state: lastRun(values, clock.now()),
        menu: { controls: controlsOf(GROWTH_SETTINGS, values) },
      }
    }
    // Shared by the settings panel's PATCH and by the cards. The channel is read again after
    // saving, so the answer carries the revision that the next change must name.
    const changeGrowth = (seat: Seat, revision: unknown, patch: Body) => {
      requireMayChange(seat)
      countCall(seat.member.email)
      const changed = save(seat.member.email, ownSettings(channelOf('growth', seat)), GROWTH_SETTINGS, revision, patch)
      return { growth: growthOf(seat), changed }
    }
    app.get(`${BASE}/growth`, c => c.json({ growth: growthOf(seatOf(c, core)) }))
    app.post(`${BASE}/growth`, c => {
      const seat = requireMayChange(seatOf(c, core))
      const { conversation_id: id, settings } = channelOf('growth', seat)
      countCall(c.var.me)
      // Fills in the first values just when the channel has none, so a second call leaves later
      // changes alone.
      if (settings === null) saveValues(db, id, firstValues(GROWTH_SETTINGS), c.var.me)
      return c.json({ growth: growthOf(seat) })
    })
    app.patch(`${BASE}/growth`, async c => {
      const { revision, ...patch } = await readBody(c)
      return c.json(changeGrowth(seatOf(c, core), revision, patch))
    })
    app.post(`${BASE}/growth/preview`, async c => {
      const values = valuesOf(ownSettings(channelOf('growth', seatOf(c, core))))
      const { config } = await readBody(c)
      // The patch is worked out on the saved values but not stored.
      const wanted = config ? change(GROWTH_SETTINGS, values, config as Body).values : values
      return c.json({ preview: previewOf(wanted, clock.now()) })
    })
    app.post(`${BASE}/growth/ask`, async c => {
      const seat = requireMayChange(seatOf(c, core))
      const channel = ownSettings(channelOf('growth', seat))
      countCall(c.var.me)
      const { post_card, question } = await readBody(c)
      const suggestion = suggest(text(question), valuesOf(channel), clock.now())
      if (!suggestion) throw new Refusal(502, 'Fikk ikke et forslag.')
      // The suggestion carries the revision it was made from, and nothing is saved here. If
      // somebody changes the settings before it is applied, `save` answers 409.
      const { revision } = channel
      const { company, id } = seat.conversation
      if (post_card === true) {
        const body = `Forslag til kanalen: ${suggestion.understood}`
        report(core, seat.conversation, { body, card: suggestionCard(suggestion, { company, id, revision }) })
      }
      return c.json({ suggestion: { ...suggestion, revision } })
    })
    // Cards name their company in the body alone.
    app.post(`${BASE}/growth/apply`, async c => {
      const { company, config, revision } = await readBody(c)
      const seat = conversations.seat(c.var.me, text(company), c.req.param('id'))
      // `save` compares strictly, so the revision from a card is first read as a whole number.
      return c.json(changeGrowth(seat, whole(revision), (config ?? {}) as Body))
    })

    // The brief of the morning

    const reportOf = (seat: Seat) => {
      const channel = channelOf('report', seat)
      const values = valuesOf(channel)
      const runs = runsOf(core, channel.conversation_id)
      // The first run is taken as the latest, so this depends on `runsOf` giving the newest first.
      const [last] = runs
      return {
        revision: channel.revision,
        updated_by: nameOf(channel.updated_by),
        can_change: mayChange(seat),
        enabled: values.enabled,
        next_run_at: channel.next_run_at,
        last_run_at: last?.at ?? null,
        last_run_status: last?.status ?? null,
        last_error: last?.error ?? null,
        runs: runs.map(({ ai_status, coverage }) => ({ coverage: JSON.parse(coverage) as unknown, ai_status })),
        menu: { controls: controlsOf(BRIEF_SETTINGS, values) },
      }
    }
    app.get(`${BASE}/report`, c => c.json({ report: reportOf(seatOf(c, core)) }))
    app.patch(`${BASE}/report`, async c => {
      const { revision, ...patch } = await readBody(c)
      const seat = requireMayChange(seatOf(c, core))
      countCall(c.var.me)
      const channel = channelOf('report', seat)
      const changed = save(c.var.me, channel, BRIEF_SETTINGS, revision, patch)
      // The channel is looked up again because the one above still holds the old values. The time
      // of the next brief must follow the new ones.
      const next = nextBrief(core, valuesOf(channelOf('report', seat)))
      db.run('UPDATE reporting_channels SET next_run_at = ? WHERE conversation_id = ?', next, channel.conversation_id)
      return c.json({ report: reportOf(seat), changed })
    })
    app.post(`${BASE}/report/preview`, async c => {
      const seat = seatOf(c, core)
      const channel = channelOf('report', seat)
      const { config } = await readBody(c)
      const values = config ? change(BRIEF_SETTINGS, valuesOf(channel), config as Body).values : valuesOf(channel)
      // A copy of the channel gets the wanted values as its settings, so the brief is written as
      // if they were saved while the stored row stays as it is.
      return c.json({ preview: writeBrief(core, { ...channel, settings: JSON.stringify(values) }, seat.conversation) })
    })
    app.post(`${BASE}/report/run`, c => {
      const seat = requireMayChange(seatOf(c, core))
      countCall(c.var.me)
      // Run before the report is put together, so the new run is part of the answer.
      const run = runBrief(core, channelOf('report', seat))
      return c.json({ report: reportOf(seat), run })
    })
    // Nothing runs at this point: the core calls the function when it goes through its chores.
    core.chores.add(() => runDueBriefs(core))
  },

  // Tests begin without these channels, and open them with the same function.
  sample(core, { size }) {
    if (size === 'full') sampleAutomations(core)
  },
}
