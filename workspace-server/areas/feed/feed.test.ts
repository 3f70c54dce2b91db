/*
 * Drives the feed through its HTTP routes as named people from the sample data, with a new
 * workspace for each test. The tests cover who may read and change posts, which posts are refused,
 * and that repeated votes and confirmations are not counted twice. `publish` sends a form as a
 * browser would; the other calls use `callAs`, or `fetch` where the raw status is wanted.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { callAs, createCaller } from '../../testing/caller.ts'
import { createWorkspace, type Workspace } from '../../workspace.ts'

let workspace: Workspace
beforeEach(() => {
  workspace = createWorkspace()
})
afterEach(() => workspace.close())

const FEED = '/company-feed'

/**
 * Fields are pairs and not an object, because a name such as `poll_option` may occur more than
 * once. The body is returned whatever the status, so a refusal comes back as its error.
 */
async function publish(name: string, fields: [string, string | File][]) {
  const form = new FormData()
  for (const [field, value] of fields) form.append(field, value)
  const path = `/api${FEED}/posts?company=solbakken`
  return (await createCaller(workspace, name).fetch(path, { method: 'POST', body: form })).json()
}

test('a wall is its company\'s, and a post its author\'s', async () => {
  const [jonas, silje, tariq] = ['Jonas', 'Silje', 'Tariq'].map(name => callAs(workspace, name))
  // The name and the type disagree on purpose: the attachment must keep the name it was sent with
  // and the type that was declared.
  const picture = new File(['<svg/>'], 'kake.html', { type: 'image/png' })
  const { post } = await publish('Jonas', [['wall', ''], ['body', 'Kake'], ['files', picture], ['file_alt', 'En kake']])
  const [file] = post.attachments
  expect(file).toMatchObject({ name: 'kake.html', content_type: 'image/png', alt: 'En kake' })

  const paths = ['posts', 'tags', 'unread', `posts/${post.post_id}`, `attachments/${file.attachment_id}`]
  for (const path of paths) expect((await tariq!(`${FEED}/${path}?company=solbakken`)).status).toBe(403)
  // A post is looked up within the company asked for, so its id is of no use under another one:
  // 404 here, where the wall itself gave 403 above.
  expect((await tariq!(`${FEED}/posts/${post.post_id}?company=fjordfrakt`)).status).toBe(404)
  const { fetch } = createCaller(workspace, 'Silje')
  const change = (method: string) =>
    fetch(`/api${FEED}/posts/${post.post_id}?company=solbakken`, { method, body: JSON.stringify({ body: 'Min' }) })
  expect([(await change('PATCH')).status, (await change('DELETE')).status]).toEqual([403, 403])
  // Read again after both refusals, to show that neither of them changed or removed anything.
  expect((await jonas!(`${FEED}/posts/${post.post_id}?company=solbakken`)).post.body).toBe('Kake')

  // Told until the wall is seen.
  const told = async () => (await silje!('/notifications')).notifications.filter((one: any) => one.post_id === post.post_id)
  expect(await told()).toMatchObject([{ kind: 'feed_post', company_slug: 'solbakken' }])
  // Puts the visit later than the post, so the two times can't be equal.
  workspace.core.clock.advance(1)
  await silje!(`${FEED}/seen?company=solbakken`, { wall: '' })
  expect(await told()).toEqual([])
})

// The first body is only a blank, which is trimmed to nothing; the second has its question but a
// single option.
test.each([
  [[['body', ' ']], 'Innlegget er tomt.'],
  [[['body', 'Tur?'], ['poll_option', 'Ja']], 'En avstemning trenger minst to alternativer.'],
] as [[string, string][], string][])('%j is refused', async (fields, error) => {
  expect(await publish('Jonas', fields)).toEqual({ error })
})

test('a vote can be changed and counts once, as does a confirmation', async () => {
  const silje = callAs(workspace, 'Silje')
  const { pinned, posts } = await silje(`${FEED}/posts?company=solbakken`)
  expect([pinned.length, posts.some((post: any) => post.pinned)]).toEqual([1, false])
  const poll = posts.find((post: any) => post.poll)
  const votes = poll.poll.votes
  // Votes for each option in turn while the total must stay as first read. That holds only if
  // Silje has a vote in the sample poll already; otherwise her first one would add to it.
  for (const { option_id } of poll.poll.options) {
    const { post } = await silje(`${FEED}/posts/${poll.post_id}/vote?company=solbakken`, { option_id })
    expect(post.poll).toMatchObject({ votes, my_option_id: option_id })
  }
  const announcement = posts.find((post: any) => post.announcement)
  const confirm = () => silje(`${FEED}/posts/${announcement.post_id}/ack?company=solbakken`, {})
  const { post } = await confirm()
  expect([post.ack_by_me, (await confirm()).post.ack_count]).toEqual([true, post.ack_count])
})
