/** What stands on the walls, and how it leaves the workspace. */
import { randomBytes } from 'node:crypto'
import { messagePreview } from '../../core/conversations.ts'
import type { Core } from '../../core/core.ts'
import type { NewPost } from './form.ts'

export const FEED_LINK = '/s/zuriruruz'
/**
 * The order matters to the sample, which picks from this list by position; with fewer than six
 * entries, index % 6 there could run past the end.
 */
export const REACTIONS: readonly string[] = ['👍', '❤️', '🎉', '👏', '😄', '😮']

/**
 * One row of POSTS: the post's own columns plus the author's name from the join. The three marks
 * are stored as 0 or 1, and shown turns them into booleans.
 */
export type PostRow = {
  id: string
  company: string
  author: string
  author_name: string
  created_at: string
  body: string
  edited: number
  pinned: number
  announcement: number
}
/**
 * A comment as COMMENTS selects it. A comment that answers no other has an empty
 * parent_comment_id, since the query turns the stored null into ''.
 */
type CommentRow = {
  comment_id: string
  parent_comment_id: string
  author_name: string
  author_email: string
  created_at: string
  body: string
}
export type PostMarks = { at?: string; pinned?: boolean; announcement?: boolean; edited?: boolean }
/**
 * before is the next_before of the previous page, or '' for the first one. The tags are compared
 * with the stored keys as they come, so they must already have been through tagKey.
 */
type PageWishes = { before: string; tags: readonly string[]; limit: number }

/**
 * The inner join drops any post whose author has no row in people. Each user of this text appends
 * its own WHERE, with p standing for the post.
 */
const POSTS = 'SELECT p.*, a.name AS author_name FROM feed_posts p JOIN people a ON a.email = p.author'
const COMMENTS = `SELECT m.id AS comment_id, ifnull(m.parent, '') AS parent_comment_id, a.name AS author_name,
  m.author AS author_email, m.created_at, m.body FROM feed_comments m JOIN people a ON a.email = m.author`

/**
 * Nine bytes fill exactly twelve base64url characters, so there is no padding to strip. A leading
 * hyphen becomes an a, so an id never starts with one.
 */
export const newId = () => randomBytes(9).toString('base64url').replace(/^-/, 'a')

/** The form in which topics are compared. */
export const tagKey = (label: string) => label.replace(/^[#\s]+/, '').trim().replace(/\s+/g, ' ').toLowerCase()

export type Posts = ReturnType<typeof createPosts>

/**
 * Bundles the queries around one core. Only find, page, tags, file and unread are bound to a
 * company; the methods that take just a post id act on whatever post it names, so look the post up
 * with find first when the company matters.
 */
export function createPosts({ clock, db, files }: Core) {
  const list = <Row>(sql: string, post: string) => db.all<Row>(sql, post)

  // Gives one entry per emoji with the addresses behind it. SQLite joins the addresses with commas
  // and the split undoes that, so an address must not contain a comma. Emoji stand in the order of
  // their oldest remaining reaction.
  const reactions = (id: string) =>
    list<{ emoji: string; count: number; members: string }>(
      `SELECT emoji, count(*) AS count, group_concat(email) AS members FROM feed_reactions WHERE post = ?
       GROUP BY emoji ORDER BY min(rowid)`,
      id,
    ).map(({ members, ...row }) => ({ ...row, members: members.split(',') }))

  // Answers undefined for a post without options. The left join keeps options that nobody chose,
  // and count(v.email) skips the nulls it brings, so they get 0 rather than 1.
  function poll(me: string, id: string) {
    const options = list<{ option_id: string; label: string; count: number }>(
      `SELECT o.id AS option_id, o.label, count(v.email) AS count FROM feed_options o
       LEFT JOIN feed_votes v ON v.option = o.id WHERE o.post = ? GROUP BY o.id ORDER BY o.rowid`,
      id,
    )
    if (options.length === 0) return undefined
    const mine = db.get<{ option: string }>('SELECT option FROM feed_votes WHERE post = ? AND email = ?', id, me)
    return { options, votes: options.reduce((sum, { count }) => sum + count, 0), my_option_id: mine?.option }
  }

  // Turns a row into what the client gets. The reader's address affects only ack_by_me and the
  // poll's my_option_id. Every call runs six queries, or seven when there is a poll, so the cost
  // of a page grows with its number of posts.
  function shown(me: string, { id, company, author, ...row }: PostRow) {
    const acks = list<{ email: string }>('SELECT email FROM feed_acks WHERE post = ?', id)
    return {
      post_id: id,
      company_slug: company,
      wall_kind: 'company',
      author_email: author,
      author_name: row.author_name,
      created_at: row.created_at,
      body: row.body,
      edited: row.edited === 1,
      pinned: row.pinned === 1,
      announcement: row.announcement === 1,
      tags: list('SELECT tag, label FROM feed_tags WHERE post = ? ORDER BY rowid', id),
      poll: poll(me, id),
      attachments: list(
        'SELECT id AS attachment_id, name, content_type, size_bytes, alt FROM feed_files WHERE post = ? ORDER BY rowid',
        id,
      ),
      ack_count: acks.length,
      ack_by_me: acks.some(({ email }) => email === me),
      reactions: reactions(id),
      comment_count: db.get<{ count: number }>('SELECT count(*) AS count FROM feed_comments WHERE post = ?', id)!.count,
    }
  }

  // Replaces the whole set of topics. A label such as '#' has an empty key and is dropped, while
  // '# Nye  Kaker' is stored under the key 'nye kaker' and keeps its own spelling as the label.
  // The delete and the inserts aren't wrapped here; write calls this inside its transaction.
  function setTags(id: string, labels: readonly string[]) {
    db.run('DELETE FROM feed_tags WHERE post = ?', id)
    for (const label of labels.filter(tagKey)) {
      db.run('INSERT OR IGNORE INTO feed_tags (post, tag, label) VALUES (?, ?, ?)', id, tagKey(label), label.trim())
    }
  }

  // Asks for the post as well as the comment, so an id that belongs under another post finds
  // nothing.
  const comment = (post: string, id: string) =>
    db.get<CommentRow>(`${COMMENTS} WHERE m.post = ? AND m.id = ?`, post, id)

  return {
    shown,
    reactions,
    setTags,
    comment,
    find: (company: string, id: string) => db.get<PostRow>(`${POSTS} WHERE p.company = ? AND p.id = ?`, company, id),
    // A flat list, oldest first, where rowid settles equal times. Replies aren't nested here; the
    // reader builds the threads from parent_comment_id.
    comments: (post: string) => list<CommentRow>(`${COMMENTS} WHERE m.post = ? ORDER BY m.created_at, m.rowid`, post),
    optionsOf: (post: string) =>
      list<{ id: string }>('SELECT id FROM feed_options WHERE post = ? ORDER BY rowid', post).map(({ id }) => id),
    hasFiles: (post: string) => db.get('SELECT 1 FROM feed_files WHERE post = ?', post) !== undefined,

    // Pages backwards through the unpinned posts. A post qualifies when it has at least one of the
    // wanted topics, not all of them.
    page(me: string, company: string, { before, tags, limit }: PageWishes) {
      const marks = tags.map(() => '?').join()
      const withTags = tags.length ? `AND p.id IN (SELECT post FROM feed_tags WHERE tag IN (${marks}))` : ''
      // The cursor is created_at and id joined by a bar, in base64url. An empty cursor decodes to
      // an empty time, which makes the test on '' true and switches the position filter off.
      const [time = '', id = ''] = Buffer.from(before, 'base64url').toString().split('|')
      // Comparing time and id as a pair keeps posts with the same time from being skipped or
      // repeated between pages. The arguments must follow the question marks: company, topics,
      // time twice, id, limit. One row more than asked for is fetched: with a limit of 20, a 21st
      // row means that there is more, and it is cut off below.
      const rows = db.all<PostRow>(
        `${POSTS} WHERE p.company = ? AND p.pinned = 0 ${withTags} AND (? = '' OR (p.created_at, p.id) < (?, ?))
         ORDER BY p.created_at DESC, p.id DESC LIMIT ?`,
        company, ...tags, time, time, id, limit + 1,
      )
      const posts = rows.slice(0, limit)
      const last = posts.at(-1)
      const hasMore = rows.length > limit
      // Pinned posts come with the first page only, on top of the limit. The query above leaves
      // them out, so none shows up twice.
      const pinned = before
        ? []
        : db.all<PostRow>(`${POSTS} WHERE p.company = ? AND p.pinned = 1 ${withTags} ORDER BY p.created_at DESC`, company, ...tags)
      return {
        pinned: pinned.map(row => shown(me, row)),
        posts: posts.map(row => shown(me, row)),
        has_more: hasMore,
        next_before: hasMore && last ? Buffer.from(`${last.created_at}|${last.id}`).toString('base64url') : null,
      }
    },

    // Posts may spell one topic differently, and max picks a single label for it. In SQLite's
    // default order small letters sort after capitals, so 'Vakter' and 'vakter' are listed as
    // 'vakter'.
    tags: (company: string) =>
      db.all(
        `SELECT t.tag, max(t.label) AS label, count(*) AS count FROM feed_tags t JOIN feed_posts p ON p.id = t.post
         WHERE p.company = ? GROUP BY t.tag ORDER BY count DESC, t.tag`,
        company,
      ),

    /** Answers the new post's id. */
    write(
      company: string,
      author: string,
      { body, options, tags, files: sent }: NewPost,
      { at = clock.iso(), pinned = false, announcement = false, edited = false }: PostMarks = {},
    ): string {
      const id = newId()
      // The post and everything that hangs on it are written in one transaction, so an error
      // halfway leaves no post without its options or files.
      return db.transaction(() => {
        db.run(
          `INSERT INTO feed_posts (id, company, author, created_at, body, pinned, announcement, edited)
           VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
          id, company, author, at, body, pinned, announcement, edited,
        )
        setTags(id, tags)
        // Options go in one by one in the given order, because poll and optionsOf sort by rowid.
        for (const label of options) db.run('INSERT INTO feed_options (id, post, label) VALUES (?, ?, ?)', newId(), id, label)
        // A row gets an id of its own beside the reference from files.store. The outside world
        // asks by that id, and file translates it into the reference.
        for (const { name, contentType, bytes, alt } of sent) {
          db.run(
            'INSERT INTO feed_files (id, post, file, name, content_type, size_bytes, alt) VALUES (?, ?, ?, ?, ?, ?, ?)',
            newId(), id, files.store(bytes, name, contentType), name, contentType, bytes.length, alt,
          )
        }
        return id
      })
    },

    remove(id: string) {
      db.transaction(() => {
        // The names come from this fixed list, which is why they can be put straight into the SQL.
        // A new table with a post column has to be added here, or its rows outlive the post.
        for (const table of ['tags', 'options', 'votes', 'files', 'acks', 'reactions', 'comments']) {
          db.run(`DELETE FROM feed_${table} WHERE post = ?`, id)
        }
        db.run('DELETE FROM feed_posts WHERE id = ?', id)
      })
    },

    // Both statements take the same three values in the same order, so one argument list serves
    // them. Taking back a reaction that isn't there changes nothing. The emoji isn't compared with
    // REACTIONS here.
    react(post: string, emoji: string, email: string, on: boolean) {
      db.run(
        on
          ? 'INSERT OR IGNORE INTO feed_reactions (post, emoji, email) VALUES (?, ?, ?)'
          : 'DELETE FROM feed_reactions WHERE post = ? AND emoji = ? AND email = ?',
        post, emoji, email,
      )
    },

    acknowledge: (post: string, email: string) =>
      db.run('INSERT OR IGNORE INTO feed_acks (post, email) VALUES (?, ?)', post, email),

    /** Answers false when the poll has no such option. */
    vote: (post: string, option: string, email: string) =>
      db.run(
        'INSERT OR REPLACE INTO feed_votes (post, email, option) SELECT post, ?, id FROM feed_options WHERE id = ? AND post = ?',
        email, option, post,
      ) > 0,

    // An empty parent is stored as null, and COMMENTS turns it back into ''. The row is read again
    // after the insert because the answer needs the author's name from people.
    addComment(post: string, author: string, body: string, parent = '', at = clock.iso()): CommentRow {
      const id = newId()
      db.run(
        'INSERT INTO feed_comments (id, post, parent, author, created_at, body) VALUES (?, ?, ?, ?, ?, ?)',
        id, post, parent || null, author, at, body,
      )
      return comment(post, id)!
    },

    // The join with the post ties the file to a company: an id from another company's wall finds
    // nothing.
    file: (company: string, id: string) =>
      db.get<{ file: string; name: string }>(
        'SELECT f.file, f.name FROM feed_files f JOIN feed_posts p ON p.id = f.post WHERE f.id = ? AND p.company = ?',
        id,
        company,
      ),

    /** What others have posted since the person last looked at the wall. */
    unread: (me: string, company: string) =>
      db.all<PostRow>(
        `${POSTS} WHERE p.company = ?1 AND p.author <> ?2
         AND p.created_at > ifnull((SELECT at FROM feed_seen WHERE company = ?1 AND email = ?2), '')
         ORDER BY p.created_at DESC`,
        company,
        me,
      ),
  }
}

/** What notifications tell of the walls that somebody hasn't looked at. */
export function newsFor(core: Core, me: string) {
  // Takes at most the 20 newest unread posts from each company, so somebody in two companies can
  // get 40. Their own posts are never among them, since unread leaves those out. A post whose
  // preview comes out empty gets a standard text instead.
  const posts = createPosts(core)
  return core.people.companiesOf(me).flatMap(({ slug, name }) =>
    posts.unread(me, slug).slice(0, 20).map(post => ({
      notification_id: `feed:${post.id}`,
      created_at: post.created_at,
      updated_at: post.created_at,
      kind: post.announcement ? 'feed_announcement' : 'feed_post',
      title: `${post.author_name} i ${name}`,
      body_preview: messagePreview(post.body, []) || 'Nytt innlegg',
      company_slug: slug,
      post_id: post.id,
      deep_link_path: `${FEED_LINK}?${new URLSearchParams({ client: slug, doc: post.id })}`,
    })))
}
