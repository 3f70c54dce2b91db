/*
 * Sets up the company news wall: its tables, its routes and its sample data. Each route under the
 * base path first passes a check of the company named in the query, and posts are then looked up
 * by company and id together. Handlers decide who may do what and refuse bad input, while most of
 * the reading and writing is done by `createPosts`. After a change to a post, a vote or a
 * confirmation, the post is read again, so the answer shows what was stored.
 */
import type { MiddlewareHandler } from 'hono'
import { Refusal } from '../../core/answers.ts'
import type { Area, Call } from '../../core/core.ts'
import { pageSize, readBody, text, texts } from '../../core/request.ts'
import { readPostForm } from './form.ts'
import { createPosts, FEED_LINK, REACTIONS, tagKey, type PostRow } from './posts.ts'
import { writeFeedSample } from './sample.ts'

/**
 * The company check is hung on this prefix too, so a route registered outside it would not get
 * that check.
 */
const BASE = '/api/company-feed'

/** The news wall of each company. */
export const feedArea: Area = {
  tables: `
CREATE TABLE IF NOT EXISTS feed_posts (
  id TEXT PRIMARY KEY, company TEXT NOT NULL, author TEXT NOT NULL, created_at TEXT NOT NULL, body TEXT NOT NULL,
  edited INTEGER NOT NULL DEFAULT 0, pinned INTEGER NOT NULL DEFAULT 0, announcement INTEGER NOT NULL DEFAULT 0
);
CREATE INDEX IF NOT EXISTS feed_posts_by_time ON feed_posts (company, created_at, id);
CREATE TABLE IF NOT EXISTS feed_tags (post TEXT NOT NULL, tag TEXT NOT NULL, label TEXT NOT NULL, PRIMARY KEY (post, tag));
CREATE TABLE IF NOT EXISTS feed_options (id TEXT PRIMARY KEY, post TEXT NOT NULL, label TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS feed_votes (post TEXT NOT NULL, email TEXT NOT NULL, option TEXT NOT NULL, PRIMARY KEY (post, email));
CREATE TABLE IF NOT EXISTS feed_files (
  id TEXT PRIMARY KEY, post TEXT NOT NULL, file TEXT NOT NULL, name TEXT NOT NULL, content_type TEXT NOT NULL,
  size_bytes INTEGER NOT NULL, alt TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS feed_acks (post TEXT NOT NULL, email TEXT NOT NULL, PRIMARY KEY (post, email));
CREATE TABLE IF NOT EXISTS feed_reactions (
  post TEXT NOT NULL, emoji TEXT NOT NULL, email TEXT NOT NULL, PRIMARY KEY (post, emoji, email)
);
CREATE TABLE IF NOT EXISTS feed_comments (
  id TEXT PRIMARY KEY, post TEXT NOT NULL, parent TEXT, author TEXT NOT NULL, created_at TEXT NOT NULL, body TEXT NOT NULL
);
CREATE TABLE IF NOT EXISTS feed_seen (company TEXT NOT NULL, email TEXT NOT NULL, at TEXT NOT NULL, PRIMARY KEY (company, email));
`,

  routes(app, core) {
    const { clock, db, files, people, webPages } = core
    const posts = createPosts(core)
    // Both the check and the handlers take the company from here, so the company that was checked
    // is the one that is used.
    const companyOf = (c: Call) => text(c.req.query('company'))

    const requireCompany: MiddlewareHandler<{ Variables: { me: string } }> = async (c, next) => {
      const company = companyOf(c)
      // An unknown company is refused with 403, before `requireCompany` is asked about it.
      if (!people.company(company)) throw new Refusal(403, 'Du har ikke tilgang til dette firmaet.')
      people.requireCompany(c.var.me, company)
      await next()
    }
    // Must stay above the routes: Hono runs what matches in the order it was registered, so a
    // route added earlier would answer before the check.
    app.use(`${BASE}/*`, requireCompany)

    // Throws rather than returning nothing, so handlers can use the row at once. A post of another
    // company counts as not found.
    const find = (c: Call): PostRow => {
      const row = posts.find(companyOf(c), text(c.req.param('id')))
      if (!row) throw new Refusal(404, 'Innlegget finnes ikke.')
      return row
    }
    // A missing post gives 404 first; 403 is for posts that the caller may see but did not write.
    const findOwn = (c: Call): PostRow => {
      const row = find(c)
      if (row.author !== c.var.me) throw new Refusal(403, 'Bare forfatteren kan endre innlegget.')
      return row
    }
    /** The post as the caller sees it now. */
    const answer = (c: Call, id: string) => c.json({ post: posts.shown(c.var.me, posts.find(companyOf(c), id)!) })

    app.get(`${BASE}/posts`, c => {
      const before = text(c.req.query('before'))
      // Several tags come in one parameter, separated by commas. Empty pieces are dropped, which
      // matters even without the parameter, as splitting an empty text still gives one piece.
      const tags = text(c.req.query('tag')).split(',').map(tagKey).filter(Boolean)
      return c.json(posts.page(c.var.me, companyOf(c), { before, tags, limit: pageSize(c, 20, 50) }))
    })
    app.get(`${BASE}/tags`, c => c.json({ tags: posts.tags(companyOf(c)) }))

    app.post(`${BASE}/posts`, async c => {
      const { wall, ...written } = await readPostForm(c)
      // A company has a single wall, whose name is empty. The field is taken out here, so `write`
      // gets only the post itself.
      if (wall) throw new Refusal(400, 'Veggen finnes ikke.')
      return answer(c, posts.write(companyOf(c), c.var.me, written))
    })
    app.get(`${BASE}/posts/:id`, c => {
      const row = find(c)
      return c.json({ post: posts.shown(c.var.me, row), comments: posts.comments(row.id) })
    })
    app.patch(`${BASE}/posts/:id`, async c => {
      // Runs before the body is read, so someone who is not the author is refused whatever they
      // sent.
      const { id } = findOwn(c)
      const { body, tags } = await readBody(c)
      // The same rule as for a new post: the text may be empty only if there are files. Files
      // can't be changed here, so the stored ones are asked about.
      if (!text(body).trim() && !posts.hasFiles(id)) throw new Refusal(400, 'Innlegget er tomt.')
      db.run('UPDATE feed_posts SET body = ?, edited = 1 WHERE id = ?', text(body).trim(), id)
      // Tags are touched only when they were sent; a client that changes just the text leaves them
      // as they were.
      if (tags !== undefined) posts.setTags(id, texts(tags))
      return answer(c, id)
    })
    app.delete(`${BASE}/posts/:id`, c => {
      posts.remove(findOwn(c).id)
      return c.json({ ok: true })
    })

    app.post(`${BASE}/posts/:id/comments`, async c => {
      const { id } = find(c)
      const { body, parent_comment_id: parent } = await readBody(c)
      // The parent is looked up under this post, so a reply can't hang on a comment of another
      // one. Without a parent the check is skipped.
      if (parent && posts.comment(id, text(parent)) === undefined) {
        throw new Refusal(404, 'Kommentaren du svarer på, finnes ikke lenger.')
      }
      return c.json({ comment: posts.addComment(id, c.var.me, writtenText(body), text(parent)) })
    })
    // Goes through `find`, so the company, the post and the comment must all fit together before
    // the author is compared.
    const findOwnComment = (c: Call) => {
      const comment = posts.comment(find(c).id, text(c.req.param('comment')))
      if (!comment) throw new Refusal(404, 'Kommentaren finnes ikke.')
      if (comment.author_email !== c.var.me) throw new Refusal(403, 'Bare forfatteren kan endre kommentaren.')
      return comment
    }
    app.patch(`${BASE}/posts/:id/comments/:comment`, async c => {
      const { comment_id: id } = findOwnComment(c)
      // The body is read and checked before `run` is called, so a blank text throws and the old
      // comment stays.
      db.run('UPDATE feed_comments SET body = ? WHERE id = ?', writtenText((await readBody(c)).body), id)
      // Fetched once more, because the comment found above still has the old text.
      return c.json({ comment: findOwnComment(c) })
    })
    app.delete(`${BASE}/posts/:id/comments/:comment`, c => {
      db.run('DELETE FROM feed_comments WHERE id = ?', findOwnComment(c).comment_id)
      return c.json({ ok: true })
    })

    app.post(`${BASE}/posts/:id/reactions`, async c => {
      const { id } = find(c)
      const { emoji, on } = await readBody(c)
      // Only emojis on the list get through; the table itself would take any text.
      if (!REACTIONS.includes(text(emoji))) throw new Refusal(400, 'Ukjent reaksjon.')
      // Only a literal true switches the reaction on. A missing field, or the text "true", is
      // passed on as false.
      posts.react(id, text(emoji), c.var.me, on === true)
      return c.json({ reactions: posts.reactions(id) })
    })
    app.post(`${BASE}/posts/:id/vote`, async c => {
      const { id } = find(c)
      const option = text((await readBody(c)).option_id)
      // The option is not checked here; `vote` reports whether it took it, and a no becomes 404.
      if (!posts.vote(id, option, c.var.me)) throw new Refusal(404, 'Alternativet finnes ikke.')
      return answer(c, id)
    })
    app.post(`${BASE}/posts/:id/ack`, c => {
      const { id, announcement } = find(c)
      // The column holds 0 or 1, and 0 counts as false, so ordinary posts stop here.
      if (!announcement) throw new Refusal(400, 'Innlegget skal ikke bekreftes.')
      posts.acknowledge(id, c.var.me)
      return answer(c, id)
    })

    app.post(`${BASE}/seen`, c => {
      // There is one row for each company and person, so a new visit replaces the time of the last
      // one.
      db.run('INSERT OR REPLACE INTO feed_seen (company, email, at) VALUES (?, ?, ?)', companyOf(c), c.var.me, clock.iso())
      return c.json({ ok: true })
    })
    app.get(`${BASE}/unread`, c => c.json({ unread_total: posts.unread(c.var.me, companyOf(c)).length }))

    app.get(`${BASE}/attachments/:id`, c => {
      // Looked up with the company, like posts, so an attachment id from elsewhere gives 404.
      const found = posts.file(companyOf(c), c.req.param('id'))
      if (!found) throw new Refusal(404, 'Filen finnes ikke.')
      // Browsers don't keep a 302 unless told to, so opening the file again comes back through the
      // company check and gets its address anew.
      return c.redirect(files.address(found.file, found.name), 302)
    })
    webPages.add(FEED_LINK, 'Zuriruruz')
  },

  sample: writeFeedSample,
}

/**
 * Shared by new and edited comments, so neither can be blank. It throws before anything is
 * written.
 */
function writtenText(body: unknown): string {
  const written = text(body).trim()
  if (!written) throw new Refusal(400, 'Kommentaren er tom.')
  return written
}
