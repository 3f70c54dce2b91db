/*
 * Drives the feed stores and helpers as the app would, mostly against a workspace that runs inside
 * the tests. Posts are put straight into its database, a signed-in chat reaches it through a wire
 * that counts calls and can be cut, and faults delay, refuse or lose chosen answers. The first
 * four tests need none of this and call pure functions. In the others the stores of one sign-in
 * share one chat, so what one store does is read from another. Order matters throughout: a fault
 * must be in place before the call it is meant for, and state is read afresh after each step.
 */
import { beforeEach, expect, test } from 'vitest'
import { ENVIRONMENTS } from '../../common/settings.ts'
import { createPosts } from '../../workspace-server/areas/feed/posts.ts'
import type { FeedComment, FeedPost } from '../api/feed.ts'
import type { Company, Session } from '../api/types.ts'
import type { ChatStore } from '../chat/chatStore.ts'
import { createWire, INGRID, JONAS } from '../chat/testing/client.ts'
import { eventually, withWorkspace } from '../chat/testing/office.ts'
import { createNoticeStore } from '../notices/notices.ts'
import { createProfile } from '../profile/profile.ts'
import { createShellStore } from '../shell/shell.ts'
import { createChatCache } from '../storage/chatCache.ts'
import { altText, extensionBadge } from './attachments.ts'
import { threadFeedComments } from './comments.ts'
import { createFeedStore } from './feedStore.ts'
import { isFeedPostLink, parseFeedPostLink } from './links.ts'
import { feedListRows, mergeFeedPosts, newsPlaces } from './posts.ts'
import { createFeedOpenRequestStore, leadToFeed } from './requests.ts'
import {
  createCompanyNewsSelectionStore, normalizeNewsSelection, readNewsSelection, visibleNewsCompanies,
} from './selection.ts'
import { mergeFeedTags, normalizeFeedTag, withTypedTag } from './tags.ts'
import { commentDraft } from './thread.ts'
import { createFeedUnreadStore } from './unread.ts'
import { canPublish, pollHint, postDraft } from './writing.ts'

const office = withWorkspace()
const TARIQ = 'tariq.hussain@fjordfrakt.example'
const HOUR = 3_600_000

// Later tests compare whole lists and exact totals, such as 85 posts or 2 unread, so a post left
// over from elsewhere would upset them.
beforeEach(() => office.workspace.core.db.run('DELETE FROM feed_posts'))

/** Somebody posted this so many hours ago. */
function post(company: string, hours: number, body = `${company} ${hours}`, tags: string[] = [], author = company === 'solbakken' ? JONAS : TARIQ) {
  const { core } = office.workspace
  // Hours count backwards from the workspace's own clock, not the machine's. A negative number
  // gives a time ahead: -1 is one hour from now.
  const at = core.clock.iso(core.clock.now() - hours * HOUR)
  // Gives back the id of the new post, which tests use as `postId`. The author matters where a
  // post is edited or deleted: those tests pass INGRID, who is signed in.
  return createPosts(core).write(company, author, { body, tags, options: [], files: [] }, { at })
}

/**
 * The feed gets the very same request, unread, selection and notice stores that are handed back,
 * so a test can act on one and watch the feed follow. `feed` is the getter itself: call `feed()`
 * anew after each step, since a state kept in a variable goes stale.
 */
function storesOf(chat: ChatStore) {
  const feedRequests = createFeedOpenRequestStore(chat)
  const feedUnread = createFeedUnreadStore(chat)
  const newsSelection = createCompanyNewsSelectionStore(chat, { profile: createProfile() })
  const notices = createNoticeStore()
  const store = createFeedStore(chat, { cache: createChatCache(null), feedRequests, feedUnread, newsSelection, notices })
  return { feed: store.getState, notices, feedRequests, feedUnread, newsSelection }
}

/**
 * Each call is a sign-in of its own with fresh stores, so two calls in one test act as two devices
 * of one person. With `isShown` false the first load is left to the test, which can then place
 * faults or requests ahead of it.
 */
async function openFeed({ isShown = true } = {}) {
  const wire = createWire(office.workspace, INGRID)
  const chat = await office.signIn(INGRID, { fetch: wire.fetch })
  // The companies arrive after the sign-in, and both the choice of companies and the feed build on
  // them, so nothing goes on before the two are there.
  await eventually(() => expect(chat.getState().companies).toHaveLength(2))
  const stores = storesOf(chat)
  await stores.newsSelection.getState().load()
  if (isShown) {
    stores.feed().show()
    await eventually(() => expect(stores.feed().loading).toBe(false))
  }
  return { ...stores, chat, wire }
}
/**
 * Hits one request unless told otherwise. `more` is spread last so that it can override `times`,
 * as where two lookups in a row must fail.
 */
const fault = (path: string, more: object = {}) => office.workspace.faults.add({ path, times: 1, ...more })
const texts = (posts: readonly FeedPost[]) => posts.map(({ body }) => body)

test('topics are compared without their marks, and each company counts', () => {
  expect(normalizeFeedTag(' ## Nye,  Biler ')).toBe('nye biler')
  // The cook is one visible character made of several code units. It doesn't fit after the 47
  // letters and must go as a whole, since a cut inside it would leave a broken character.
  expect(normalizeFeedTag(`${'a'.repeat(47)}👩‍🍳`)).toBe('a'.repeat(47))
  expect(withTypedTag(['Nye biler'], '#NYE biler,')).toEqual(['Nye biler'])
  // Five topics are the most a post takes: a sixth is dropped and the list stays as it was.
  expect(withTypedTag(['1', '2', '3', '4', '5'], 'sjette')).toHaveLength(5)
  const lists = [[{ tag: 'vakt', label: 'Vakter', count: 2 }, { tag: '' }], [{ tag: 'vakt', label: 'Vaktplan', count: 5 }]]
  // Counts of the same topic are added, 2 + 5 = 7, the entry with an empty tag is dropped, and the
  // label is the one from the list with five uses.
  expect(mergeFeedTags(lists)).toEqual([{ tag: 'vakt', label: 'Vaktplan', count: 7 }])
})

test('links, names and choices of companies are read as they were meant', () => {
  const link = '/s/zuriruruz/?client=solbakken&doc=%20p1%20'
  expect(parseFeedPostLink(link, ENVIRONMENTS.stage)).toEqual({ company: 'solbakken', wall: '', postId: 'p1' })
  // The first address is one of the feed but names no post, so it is recognised and still gives
  // null. The second has a `doc` but another path, so it isn't recognised at all.
  expect(['/s/zuriruruz', '/s/annet?doc=1', ''].map(text => [isFeedPostLink(text), parseFeedPostLink(text)]))
    .toEqual([[true, null], [false, null], [false, null]])
  // The badge needs a character before the last dot and two to four after it. '.env' has nothing
  // before its dot and 'LESMEG' has no dot, so both fall back to FIL; 'arkiv.tar.gz' gives only
  // its last part.
  expect(['vaktplan.xlsx', '.env', 'arkiv.tar.gz', 'LESMEG'].map(extensionBadge)).toEqual(['XLSX', 'FIL', 'GZ', 'FIL'])
  // An empty description is kept, because `??` passes over null and undefined but not over ''.
  // With `||` the file name would be read out for a picture that was left undescribed on purpose.
  expect([altText({ attachment_id: '1', name: 'a.png', alt: '' }), altText({ attachment_id: '1', name: 'a.png' })])
    .toEqual(['', 'a.png'])
  const companies = [{ slug: 'a' }, { slug: 'b' }] as Company[]
  // Choosing every company becomes null, in whatever order they were chosen, while an empty list
  // stays empty: null means all and [] means none. Repeats and empty names fall away.
  expect([['b', 'a'], ['b', 'b', ''], []].map(chosen => normalizeNewsSelection(chosen, companies))).toEqual([null, ['b'], []])
  expect([visibleNewsCompanies(['c', 'b'], companies), visibleNewsCompanies(null, companies)]).toEqual([['b'], ['a', 'b']])
  // Stored choices may have any shape. What has no list under `companies` counts as no choice, and
  // entries that aren't text are left out of a list.
  expect([[], { companies: 'a' }, { companies: ['a', 7] }].map(readNewsSelection)).toEqual([null, null, ['a']])
})

test('pinned posts come first, under one heading, and a later copy takes the place of an earlier one', () => {
  const at = (id: string, created_at: string, more = {}): FeedPost =>
    ({ post_id: id, company_slug: 'a', created_at, ...more })
  const list = mergeFeedPosts([], [
    at('old', '2026-01-01T10:00:00Z', { pinned: true }), at('1', '2026-02-01T10:00:00Z'), at('2', '2026-02-02T10:00:00Z'),
  ])
  const merged = mergeFeedPosts(list, [at('1', '2026-02-01T10:00:00Z', { body: 'ny' }), at('2', '2026-02-02T10:00:00Z')])
  // 'old' leads because it is pinned, though it is the oldest; the rest run from newest to oldest.
  expect(merged.map(({ post_id: id, body }) => [id, body])).toEqual([['old', undefined], ['2', undefined], ['1', 'ny']])
  // A copy with the same content keeps the earlier object, so whatever compares by identity sees
  // no change for it.
  expect(merged[1]).toBe(list[1])
  const rows = feedListRows(merged, new Date('2026-02-02T12:00:00Z'))
  expect(rows.map(row => (row.kind === 'heading' ? row.label : row.post.post_id)))
    .toEqual(['Festet', 'old', 'I dag', '2', 'I går', '1'])
})

test('every comment stands in its thread once', () => {
  // The id doubles as the day in `created_at`, so ids must be single digits, and a higher id is a
  // later comment.
  const comment = (id: string, parent_comment_id = ''): FeedComment =>
    ({ comment_id: id, parent_comment_id, created_at: `2026-01-0${id}` })
  const all = [comment('1'), comment('2', '1'), comment('3', '2'), comment('4', '3')]
  const shape = (comments: FeedComment[]) =>
    threadFeedComments(comments).map(entry => [entry.comment, ...entry.replies].map(({ comment_id: id }) => id).join('<'))
  // Only 1 has no parent, so only 2 can be a reply. 3 answers 2, which is itself an answer, and 4
  // answers 3, so both stand alone.
  expect(shape(all)).toEqual(['1<2', '3', '4'])
  // With 1 gone, no comment is without a parent. Nothing can hold replies, and all three become
  // entries of their own.
  expect(shape(all.slice(1))).toEqual(['2', '3', '4'])
})

test('all companies are read to the end as one list, also when one of them fails on the way', async () => {
  // The hours are odd here (1, 5, 9 and on) and even for the other company (2, 302 and on), so no
  // two posts share a time and the order is never a matter of chance.
  for (let index = 0; index < 60; index += 1) post('fjordfrakt', index * 4 + 1)
  for (let index = 0; index < 25; index += 1) post('solbakken', index * 300 + 2)
  const { feed } = await openFeed()
  expect(feed().posts).toHaveLength(40)
  // The first page held twenty posts of each company. Now the second page of one fails, and its
  // cursor must survive that, or its last five posts would never be asked for.
  fault('/posts', { query: 'company=solbakken', status: 500 })
  await feed().loadMore()
  expect(feed().error).toBe('Kunne ikke hente Zuriruruz fra Solbakken Bakeri. Resten er oppdatert.')
  while (feed().cursors) await feed().loadMore()
  const times = feed().posts.map(({ created_at: at }) => at!)
  // 85 is 60 + 25. The three values show that no post is lost, none comes twice, and the joined
  // pages still run from newest to oldest.
  expect([times.length, new Set(times).size, times]).toEqual([85, 85, times.toSorted().toReversed()])
  expect(feed().error).toBeNull()
})

test('the list fits the chosen topics, whatever answers first', async () => {
  for (const tag of ['Vakter', 'Biler', 'Kaker']) post('solbakken', 1, tag, [tag])
  const { feed, feedUnread } = await openFeed()
  await eventually(() => expect(feed().vocabulary).toHaveLength(3))
  // An hour ahead, since the server may hear only now that the older ones were seen.
  post('solbakken', -1, 'Nytt')
  await feedUnread.getState().refresh(['solbakken'])
  expect(feedUnread.getState().total).toBe(1)
  // One delay for each of the three toggles below, so the answers come in the order second, third,
  // first. The first two toggles aren't awaited, which lets them overlap.
  for (const delay of [90, 20, 50]) fault('/posts', { query: 'company=solbakken', delay })
  void feed().toggleTag('vakter')
  void feed().toggleTag('vakter')
  await feed().toggleTag('biler')
  expect(texts(feed().posts)).toEqual(['Biler'])
  // Waits past the 90 ms of the first toggle. Its late answer belongs to a choice that no longer
  // holds and must not replace the list.
  await new Promise(done => setTimeout(done, 100))
  // The unread post has no topic and is hidden by the choice, so it still counts. It is seen only
  // once the whole list of four is shown.
  expect([texts(feed().posts), feedUnread.getState().total]).toEqual([['Biler'], 1])
  await feed().showAllTags()
  expect([feed().posts.length, feedUnread.getState().total]).toEqual([4, 0])
})

test('what was read stays in the list when a company doesn\'t answer', async () => {
  post('solbakken', 1, 'Kaker', ['Kaker'])
  post('solbakken', 2, 'Vakter', ['Vakter'])
  post('fjordfrakt', 3, 'Biler')
  const { feed } = await openFeed()
  fault('/posts', { query: 'company=solbakken', status: 500 })
  await feed().refresh()
  expect([texts(feed().posts), feed().error])
    .toEqual([['Kaker', 'Vakter', 'Biler'], 'Kunne ikke hente Zuriruruz fra Solbakken Bakeri. Resten er oppdatert.'])
  // Both companies fail this time, so the message names none and doesn't say that the rest is up
  // to date. The posts already read are narrowed to the chosen topic all the same.
  fault('/posts', { status: 500, times: 2 })
  await feed().toggleTag('kaker')
  expect([texts(feed().posts), feed().error]).toEqual([['Kaker'], 'Kunne ikke hente Zuriruruz. Prøv igjen.'])
})

test('the post of a notification stays open while the first load comes in', async () => {
  // With the old one that makes 22 posts, while a page holds twenty, so the old post can't come
  // with the first load and has to be fetched by itself.
  for (let index = 0; index < 21; index += 1) post('solbakken', index + 1)
  const old = post('solbakken', 500, 'Gammelt')
  const { feed, feedRequests } = await openFeed({ isShown: false })
  office.workspace.faults.add({ path: '/posts', query: 'wall=all', delay: 60, times: 2 })
  feed().show()
  feedRequests.getState().request({ company: 'solbakken', wall: '', postId: old })
  await feed().openRequested()
  expect([feed().thread?.postId, feed().loading]).toEqual([old, true])
  await eventually(() => expect(feed().loading).toBe(false))
  await feed().refresh()
  // Twenty from the page and the open post, which a refresh must not drop although the page lacks
  // it. It sorts last by its age.
  expect([feed().posts.length, texts(feed().posts).at(-1)]).toEqual([21, 'Gammelt'])

  feedRequests.getState().request({ company: 'solbakken', wall: '', postId: '..' })
  await feed().openRequested()
  expect(feed().error).toBe('Fant ikke innlegget varselet gjaldt.')
  expect(feedRequests.getState().pending).toBeNull()
})

test('whoever asks for a post is led to the feed, once', async () => {
  const { chat, feedRequests } = await openFeed({ isShown: false })
  const shell = createShellStore(chat)
  leadToFeed({ feedRequests, shell })
  const { request } = feedRequests.getState()
  // A link without a company and no link at all both lead to the feed. Going back to the chats and
  // refreshing them changes the stores again, which must not pull the person over a second time.
  for (const link of [{ company: '', wall: '', postId: 'p1' }, null]) {
    request(link)
    expect(shell.getState().tab).toBe('news')
    // It waits until it is known where the post stands, and keeps nobody.
    shell.getState().setTab('chats')
    await chat.getState().refreshConversations()
    expect(shell.getState().tab).toBe('chats')
  }
})

const file = (name: string, type = 'image/png') => ({ name, type, size: 3, blob: new File(['abc'], name, { type }) })

test('a post goes out once, with every description at its picture, though the answer is lost', async () => {
  const { feed, wire } = await openFeed()
  feed().startPost()
  // The thumb takes two code units, so the text would be 8001 long. It is cut to 7999 rather than
  // 8000, which would leave half the emoji. One of the two options is empty, so the poll can't go
  // out yet.
  feed().changePost({ company: 'solbakken', text: `${'a'.repeat(7999)}👍`, options: ['Ja', ''] })
  const draft = () => postDraft(feed())!
  expect([draft().text.length, pollHint(draft()), canPublish(draft())])
    .toEqual([7999, 'En avstemning trenger minst to alternativer.', false])
  for (const name of ['1.png', '2.png', '3.png']) await feed().attach(Promise.resolve(file(name)))
  feed().changePost({ files: draft().files.map(one => ({ ...one, alt: `Viser ${one.name}` })) })
  // Taking out the middle file shows that a description belongs to its file and not to a position:
  // 3.png must keep 'Viser 3.png' after it moves up.
  feed().changePost({ files: draft().files.filter(({ name }) => name !== '2.png') })
  // The blank option is dropped, leaving two, and the topic that is typed but not yet added goes
  // along, which makes two topics.
  feed().changePost({ text: 'Kake?', options: ['Ja', 'Nei', ' '], tags: ['Kaker'], typedTag: '#Fest' })

  // Stored, but the answer is lost, and nobody can look either.
  fault('/posts', { method: 'POST', cut: true })
  fault('/posts', { method: 'GET', status: 502, times: 2 })
  await feed().publish()
  expect([draft().error, draft().text]).toEqual(['Kunne ikke publisere innlegget. Prøv igjen.', 'Kake?'])
  // The second press finds the post that was stored the first time. The count of one POST proves
  // that it isn't sent again.
  await feed().publish()
  expect(postDraft(feed())).toBeNull()
  expect(wire.count('POST /api/company-feed/posts')).toBe(1)
  expect(feed().posts).toHaveLength(1)
  const [sent] = feed().posts
  expect(sent!.attachments!.map(({ name, alt }) => [name, alt])).toEqual([['1.png', 'Viser 1.png'], ['3.png', 'Viser 3.png']])
  expect([sent!.tags!.length, sent!.poll!.options.length, feed().thread?.postId]).toEqual([2, 2, sent!.post_id])

  // The same words once more are a new post, and a refusal says why in the server's words.
  feed().startPost()
  feed().changePost({ company: 'solbakken', text: 'Kake?' })
  fault('/posts', { method: 'POST', status: 413, body: { error: 'Filen er for stor (maks 25 MB)' } })
  await feed().publish()
  expect(draft().error).toBe('Filen er for stor (maks 25 MB)')
  // An earlier post has the same text. It must not be taken for this one after the failure, or the
  // draft would be cleared without having gone out.
  fault('/posts', { method: 'POST', status: 500 })
  await feed().publish()
  expect(draft().text).toBe('Kake?')
  await feed().publish()
  expect(texts(feed().posts)).toEqual(['Kake?', 'Kake?'])
})

test('what was changed after a lost answer goes out only when somebody presses once more', async () => {
  const { feed } = await openFeed()
  feed().startPost()
  feed().changePost({ company: 'solbakken', text: 'Kake kl. 10' })
  fault('/posts', { method: 'POST', cut: true })
  fault('/posts', { method: 'GET', status: 502, times: 2 })
  await feed().publish()
  feed().changePost({ text: 'Kake kl. 14' })
  // This press only finds out that the earlier text did arrive. The changed text stays in the
  // draft with a message, because sending it makes a second post, and that takes one more press.
  await feed().publish()
  expect([texts(feed().posts), postDraft(feed())]).toEqual([
    ['Kake kl. 10'], expect.objectContaining({ text: 'Kake kl. 14', error: expect.stringMatching(/^Innlegget er alt publisert/) }),
  ])
  await feed().publish()
  expect(texts(feed().posts)).toEqual(['Kake kl. 14', 'Kake kl. 10'])

  const written = () => feed().thread!.comments.map(({ body }) => body)
  await feed().loadComments()
  feed().writeComment('Kommer')
  fault('/comments', { method: 'POST', cut: true })
  // The trailing slash aims at requests below a single post, where a lost comment is looked for,
  // and leaves the list alone.
  fault('/api/company-feed/posts/', { method: 'GET', status: 502, times: 2 })
  await feed().sendComment()
  feed().writeComment('Kommer ikke')
  await feed().sendComment()
  expect([written(), commentDraft(feed())]).toEqual([
    ['Kommer'], expect.objectContaining({ text: 'Kommer ikke', error: expect.stringMatching(/^Kommentaren er alt sendt/) }),
  ])
  await feed().sendComment()
  expect([written(), commentDraft(feed()).text]).toEqual([['Kommer', 'Kommer ikke'], ''])
})

test('what somebody writes waits for them, in its account, until they sign out there', async () => {
  const id = post('solbakken', 1)
  const { chat, feed } = await openFeed()
  feed().openPost({ company: 'solbakken', postId: id })
  feed().writeComment('Halvferdig')
  feed().startPost()
  feed().changePost({ text: 'Til alle', company: 'solbakken' })
  fault('/posts', { method: 'POST', delay: 60 })
  const publishing = feed().publish()
  // Cancelling does nothing while the post is on its way: the draft is still there and still
  // publishing.
  feed().cancelPost()
  expect(postDraft(feed())?.publishing).toBe(true)

  const ingrid = chat.getState().session!
  // The same person at another address is another account, with posts and drafts of its own.
  const other: Session = { ...ingrid, baseUrl: ENVIRONMENTS.dev }
  await chat.getState().adoptSession(other)
  // The answer comes in while the other account is active, and must change nothing there.
  await publishing
  expect([feed().posts, feed().thread, postDraft(feed())]).toEqual([[], null, null])

  await chat.getState().switchAccount(0)
  feed().openPost({ company: 'solbakken', postId: id })
  // The post went out in the meantime, so its draft is gone, while the unsent comment waited under
  // its own account.
  expect([postDraft(feed()), commentDraft(feed()).text]).toEqual([null, 'Halvferdig'])
  feed().show()
  await eventually(() => expect(texts(feed().posts)).toContain('Til alle'))
  await chat.getState().signOut()
  // Drafts are kept under keys that begin with the account's address, so signing out must leave
  // none with that beginning.
  expect(Object.keys(feed().writing).filter(account => account.startsWith(ENVIRONMENTS.stage))).toEqual([])
})

test('comments are sent once, and a half-written one comes back after an edit', async () => {
  const id = post('solbakken', 1, 'Kake', ['Kaker'], INGRID)
  const { feed, wire } = await openFeed()
  feed().openPost({ company: 'solbakken', postId: id })
  await feed().loadComments()
  const written = () => feed().thread!.comments.map(({ body }) => body)
  const say = async (text: string) => {
    feed().writeComment(text)
    await feed().sendComment()
  }
  fault('/comments', { method: 'POST', cut: true })
  await say('Takk!')
  // No lookup fails here, so the lost answer is cleared up within the same call: the comment shows
  // once after a single POST.
  expect([written(), wire.count('POST /api/company-feed/posts')]).toEqual([['Takk!'], 1])
  // The same words again are a new comment. Its failure must not be mistaken for success because
  // the first 'Takk!' is in the thread.
  fault('/comments', { method: 'POST', status: 500 })
  await say('Takk!')
  expect([written().length, commentDraft(feed()).text, commentDraft(feed()).error])
    .toEqual([1, 'Takk!', 'Kunne ikke sende kommentaren. Prøv igjen.'])

  const [first] = feed().thread!.comments
  feed().reply(first!)
  feed().writeComment('Halv')
  // Starting an edit sets the half-written reply aside. It comes back once the edit is saved, and
  // still knows which comment it answers.
  feed().edit(first!)
  expect(commentDraft(feed()).edit?.text).toBe('Takk!')
  await say('Tusen takk!')
  expect([written(), commentDraft(feed()).text]).toEqual([['Tusen takk!'], 'Halv'])
  await feed().sendComment()
  expect(feed().thread!.comments[1]).toMatchObject({ body: 'Halv', parent_comment_id: first!.comment_id })

  // Null means the post itself rather than one of its comments.
  feed().edit(null)
  feed().changeEditTags({ tags: [] })
  await say('Ny tekst')
  expect(feed().posts[0]).toMatchObject({ body: 'Ny tekst', edited: true, tags: [], comment_count: 2 })
  // The answer to the first try was lost.
  fault(`/comments/${first!.comment_id}`, { cut: true })
  await feed().deleteComment(first!.comment_id)
  // The comment is already gone on the server, so the second try counts as done. The count falls
  // from 2 to 1 once, and the reply outlives the comment it answered.
  await feed().deleteComment(first!.comment_id)
  expect([written(), feed().posts[0]!.comment_count]).toEqual([['Halv'], 1])
  await feed().deletePost()
  expect([feed().posts, feed().thread]).toEqual([[], null])
})

test('a post that its author has changed on another device is edited as it is by now', async () => {
  const place = { company: 'solbakken', postId: post('solbakken', 1, 'Kake', ['Kaker'], INGRID) }
  const { feed } = await openFeed()
  const { feed: other } = await openFeed()
  const change = async (store: typeof feed, { text, tags }: { text?: string; tags?: string[] }) => {
    store().openPost(place)
    store().edit(null)
    if (tags) store().changeEditTags({ tags })
    if (text) store().writeComment(text)
    await store().sendComment()
  }
  await change(other, { text: 'Boller', tags: ['Boller'] })
  feed().openPost(place)
  feed().edit(null)
  // The list here still held 'Kake'. Opening the edit fetches the post, and the fresh text and
  // topics arrive a little later.
  await eventually(() => expect(commentDraft(feed()).edit).toMatchObject({ text: 'Boller', tags: ['Boller'] }))
  expect(feed().posts[0]!.body).toBe('Boller')

  // What was changed while it was being edited stays too, but for what was changed here.
  await change(other, { text: 'Vafler', tags: ['Vafler'] })
  // Only the text is changed here, so only the text is replaced. The topics set on the other
  // device meanwhile stay.
  feed().writeComment('Kringle')
  await feed().sendComment()
  expect(feed().posts[0]).toMatchObject({ body: 'Kringle', tags: [{ label: 'Vafler' }] })

  fault(`/posts/${place.postId}`, { method: 'PATCH', cut: true })
  await change(feed, { text: 'Bløtkake' })
  // This is the text the post had before the lost change. It must be sent even so, since the
  // server may by now hold 'Bløtkake'; comparing with the last known text would send nothing.
  feed().writeComment('Kringle')
  await feed().sendComment()
  expect(feed().posts[0]!.body).toBe('Kringle')
})

test('whoever has gone on reads what they said, and didn\'t reach anybody', async () => {
  const id = post('solbakken', 1)
  const { feed, notices } = await openFeed()
  const told = () => notices.getState().notices.map(({ text }) => text)
  const place = { company: 'solbakken', postId: id }
  feed().openPost(place)
  feed().writeComment('Takk!')
  fault('/comments', { method: 'POST', status: 500 })
  // While the post's place is watched, a failure shows there and no notice is made. `leave` ends
  // the watch.
  const leave = notices.getState().watch(newsPlaces.post(place))
  await feed().sendComment()
  expect(told()).toEqual([])
  leave()
  feed().closePost()
  feed().openPost(place)
  fault('/comments', { method: 'POST', status: 500 })
  fault('/ack', { status: 500 })
  // Both calls start while the post is open and fail after it is closed, so their failures can
  // only be told as notices. The text is the 'Takk!' kept from the failed try.
  const saying = [feed().sendComment(), feed().acknowledge(feed().posts[0]!)]
  feed().closePost()
  await Promise.all(saying)
  feed().startPost()
  feed().changePost({ text: 'Kake!' })
  fault('/api/company-feed/posts', { method: 'POST', status: 400, body: { error: 'Veggen er stengt.' } })
  await feed().publish()
  // Sorted, since the two calls run side by side and either may fail first.
  expect(told().toSorted()).toEqual([
    'Innlegget fra Jonas Berg: Kunne ikke bekrefte. Prøv igjen.',
    'Innlegget fra Jonas Berg: Kunne ikke sende kommentaren. Prøv igjen.',
    'Nytt innlegg: Veggen er stengt.',
  ])
  // What arrives with the next try is no failure any more.
  await feed().publish()
  feed().openPost(place)
  await feed().sendComment()
  expect(told()).toEqual(['Innlegget fra Jonas Berg: Kunne ikke bekrefte. Prøv igjen.'])
  // A reaction that gets through also clears the notice about the acknowledgement of the same
  // post.
  await feed().react(feed().posts.find(({ post_id }) => post_id === id)!, '👍', true)
  expect(told()).toEqual([])
})

test('a reaction that is given while the list loads stands, and one runs at a time', async () => {
  post('solbakken', 1)
  const { feed } = await openFeed()
  office.workspace.faults.add({ path: '/posts', query: 'wall=all', delay: 80, times: 2 })
  const loading = feed().refresh()
  const [listed] = feed().posts
  const first = feed().react(listed!, '🎉', true)
  // The first reaction is still running, so this one is ignored, and only 🎉 is there afterwards.
  // The slow list that comes in later must not take it away.
  await feed().react(listed!, '👍', true)
  await first
  await loading
  expect(feed().posts[0]!.reactions).toEqual([{ emoji: '🎉', count: 1, members: [INGRID] }])
  fault('/reactions', { status: 500 })
  await feed().react(listed!, '👍', true)
  expect([feed().error, feed().busy]).toEqual(['Kunne ikke lagre reaksjonen. Prøv igjen.', false])
})

test('of several choices of companies the last one holds, and one that can\'t be stored says so', async () => {
  const { newsSelection, wire } = await openFeed({ isShown: false })
  const { choose } = newsSelection.getState()
  // The three overlap, and the order of the calls decides, not the order of the answers.
  await Promise.all([choose(['solbakken']), choose([]), choose(['fjordfrakt'])])
  expect(newsSelection.getState().selection).toEqual(['fjordfrakt'])
  wire.isDown = true
  await choose(['solbakken', 'fjordfrakt'])
  // Both companies together become null. The choice holds on screen though it wasn't stored, so a
  // new sign-in still reads the last one that was.
  expect(newsSelection.getState()).toMatchObject({ selection: null, error: 'Valget vises nå, men ble ikke lagret.' })
  wire.isDown = false
  const again = await openFeed({ isShown: false })
  expect(again.newsSelection.getState().selection).toEqual(['fjordfrakt'])
})

test('a company that can\'t be counted keeps its count, and what was seen counts no more', async () => {
  const { feedUnread } = await openFeed({ isShown: false })
  // Moves time on after the sign-in, so that the posts written next are later than anything the
  // person can have seen.
  office.workspace.core.clock.advance(60_000)
  post('solbakken', 0)
  post('fjordfrakt', 0)
  const companies = ['solbakken', 'fjordfrakt']
  const { noteSeen, refresh } = feedUnread.getState()
  // Asking about no companies at the same time must not wipe the counts of the other call.
  await Promise.all([refresh(companies), refresh([])])
  expect(feedUnread.getState().total).toBe(2)
  fault('/unread', { query: 'company=solbakken', status: 500 })
  post('fjordfrakt', 0)
  await refresh(companies)
  // The company that fails keeps its 1, and the other goes from 1 to 2. Once that one is seen, a
  // total of 1 is left.
  expect(feedUnread.getState().byCompany).toEqual({ solbakken: 1, fjordfrakt: 2 })
  noteSeen(['fjordfrakt'])
  expect(feedUnread.getState().total).toBe(1)
})
