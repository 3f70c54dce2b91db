/*
 * Fills the walls of fjordfrakt and solbakken with example posts, reactions, comments, votes and
 * acknowledgements. Nearly everything goes through the methods of createPosts, so the sample
 * follows the same path as real posts; only the times of last reading are inserted directly. All
 * ages are counted back from the clock, so the walls look equally fresh whenever they are made.
 * Any size other than 'full' shortens the lists. Ids are random, so a post must be written before
 * anything can refer to it.
 */
import type { Core, Example } from '../../core/core.ts'
import { document, photo } from '../../sample/files.ts'
import type { NewPost } from './form.ts'
import { createPosts, REACTIONS, type PostMarks, type Posts } from './posts.ts'
import { BAKERY_NEWS, HAULIER_NEWS } from './texts.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR

/** A busy wall with many posts a day, and a quiet one with everything that a post can have. */
export function writeFeedSample(core: Core, example: Example): void {
  const { clock, db } = core
  const posts = createPosts(core)
  const isFull = example.size === 'full'
  const before = (ms: number) => clock.iso(clock.now() - ms)

  // With the two hours that writeNews adds, the posts are 2, 6, 10 and so on hours old, which
  // makes six a day.
  writeNews('fjordfrakt', HAULIER_NEWS, index => index * 4 * HOUR)
  // The first of these is 20 days and 2 hours old and the next 39 days and 2 hours, which leaves
  // the most recent days to the special posts.
  writeNews('solbakken', BAKERY_NEWS, index => 20 * DAY + index * 19 * DAY)
  writeSpecialPosts(posts, example, before)
  // People have read all but the latest.
  for (const { email, company } of db.all<{ email: string; company: string }>('SELECT email, company FROM employees')) {
    // In the full sample, nine hours back leaves the haulier's posts of 2 and 6 hours unread,
    // while the one of 10 hours is read. The bakery's newest post is more than a day old, so
    // nothing there is unread. In the small sample everybody has read everything.
    db.run('INSERT INTO feed_seen (company, email, at) VALUES (?, ?, ?)', company, email, before(isFull ? 9 * HOUR : 0))
  }

  function writeNews(company: string, news: string, age: (index: number) => number) {
    // The texts begin and end with a line break; without trim, those would become empty posts.
    const lines = news.trim().split('\n').slice(0, isFull ? undefined : 3)
    lines.forEach((line, index) => {
      const [author = '', tags = '', body = ''] = line.split(' | ')
      // Splitting an empty topic field gives a list with one empty string, which the filter
      // removes. Several topics are parted by a comma and a blank.
      const written = { body, tags: tags.split(', ').filter(Boolean), options: [], files: [] }
      const id = posts.write(company, example.email(author), written, { at: before(age(index) + 2 * HOUR) })
      // Only multiples of 3 get here, so index % 6 is 0 or 3 and Ingrid's reaction is either 👍 or
      // 👏. At 0, 12, 24 and so on Marte's 👍 below joins hers and the count becomes 2.
      if (index % 3 === 0) posts.react(id, REACTIONS[index % 6]!, example.email('Ingrid'), true)
      if (index % 4 === 0) posts.react(id, '👍', example.email('Marte'), true)
    })
  }
}

function writeSpecialPosts(posts: Posts, { email, size }: Example, before: (ms: number) => string) {
  const isFull = size === 'full'
  const colleagues = ['Ingrid', 'Jonas', 'Marte', 'Silje', 'Anders', 'Hanne', 'Piotr', 'Åse', 'Emil', 'Ragnhild', 'Daniel']
    .slice(0, isFull ? undefined : 4)
  // Everything here lands on the bakery's wall, with the age given in days. Whatever isn't a
  // topic, option or file is passed on as a mark, and the spread comes after at, so a caller could
  // override the time too.
  const write = (
    author: string,
    days: number,
    body: string,
    { tags = [], options = [], files = [], ...marks }: Partial<NewPost & PostMarks> = {},
  ) => posts.write('solbakken', email(author), { body, tags, options, files }, { at: before(days * DAY), ...marks })
  const comment = (post: string, author: string, days: number, body: string, parent?: string) =>
    posts.addComment(post, email(author), body, parent, before(days * DAY)).comment_id

  // Being pinned keeps this on top of the first page. By age alone it would fall between the
  // second and third of the bakery's ordinary news.
  write('Ingrid', 40, '**Åpningstider i jula**\n\n| Dag | Butikken |\n| --- | --- |\n| 23. desember | 07–18 |\n| Julaften | 07–13 |\n| Romjula | 09–15 |\n\nVi tar imot bestillinger til og med 20. desember.', {
    tags: ['Butikk'], pinned: true,
  })

  const locking = write('Ingrid', 3, '## Nye rutiner for låsing\n\nFra mandag låser den som går sist:\n\n1. Slå av ovnene på hovedbryteren\n2. Lukk porten mot rampa\n3. Sett på alarmen og vent på to pip\n\nBekreft når du har lest, så slipper jeg å spørre hver enkelt.', {
    tags: ['HMS'], announcement: true,
  })
  // Skips Ingrid, who wrote the post. The full sample gets five acknowledgements, the small one
  // three.
  for (const name of colleagues.slice(1, 6)) posts.acknowledge(locking, email(name))

  const party = write('Åse', 5, 'Sommerfesten nærmer seg! Hvor skal vi være i år?', {
    tags: ['Sosialt'], options: ['I hagen bak bakeriet', 'Båttur på fjorden', 'Fjellstua'],
  })
  // Option ids are random, so they are read back; optionsOf keeps the order in which the labels
  // were given.
  const places = posts.optionsOf(party)
  // The pattern 0, 1, 1, 2 runs twice over eight people and gives 2, 4 and 2 votes. The small
  // sample has three voters, which gives 1, 2 and 0, so an option without votes is shown as well.
  colleagues.slice(1, 9).forEach((name, index) => posts.vote(party, places[[0, 1, 1, 2][index % 4]!]!, email(name)))

  const width = isFull ? 480 : 8
  const cakes = ['Sjokoladekake', 'Bringebærkake', 'Sitronkake', 'Gulrotkake', 'Kransekake', 'Blåbærkake', 'Pistasjkake']
  const pictures = cakes.slice(0, isFull ? undefined : 2).map((cake, index) => {
    const { name, contentType, bytes } = photo(`${cake.toLowerCase()}.png`, index / cakes.length, width)
    // The fourth picture, found only in the full sample, has no alternative text, so that case is
    // on the wall too.
    return { name, contentType, bytes, alt: index === 3 ? '' : `${cake} på et trebord` }
  })
  const show = write('Anders', 1.2, 'Sju kaker til helga. Hvilken skal stå i vinduet?', { tags: ['Nye kaker'], files: pictures })
  REACTIONS.forEach((emoji, index) => {
    // The first emoji gets two people and each later one another person, up to seven for the
    // sixth. With only four colleagues it stops at three.
    for (const name of colleagues.slice(1, 3 + index)) posts.react(show, emoji, email(name), true)
  })
  // The ages shrink from 1.1 to 0.9 days, so all comments come after the post at 1.2 and sort in
  // the order written. Emil answers an answer, which makes a thread three levels deep.
  const first = comment(show, 'Silje', 1.1, 'Pistasj! Den ser helt rå ut.')
  const answer = comment(show, 'Anders', 1.05, 'Takk! Den er med kardemomme også.', first)
  comment(show, 'Emil', 1, 'Kan jeg få oppskriften?', answer)
  comment(show, 'Ingrid', 0.9, 'Bringebær i vinduet, pistasj på disken.')

  const { name, contentType, bytes } = document('vaktplan.pdf', ['Vaktplan for butikken', 'Mandag: Daniel', 'Tirsdag: Åse'])
  write('Åse', 2, 'Her er vaktplanen for de neste to ukene. Si fra innen torsdag hvis noe ikke passer.', {
    tags: ['Vakter'], files: [{ name, contentType, bytes, alt: '' }],
  })
  write('Jonas', 4, 'Melleveransen kommer **onsdag**, ikke tirsdag. Bruk det gamle lageret først.', { tags: ['Produksjon'], edited: true })
}
