/** Cards written by hand, beside those that `talk.ts` makes for the long thread. */

const DAYS = ['ma.', 'ti.', 'on.', 'to.', 'fr.', 'lø.']

/**
 * Pairs the two weeks by position: the entry at index 0 belongs to 'ma.' and the one at index 5 to
 * 'lø.'. Both arrays therefore need six numbers in weekday order; a shorter one leaves `value` or
 * `previous` undefined for the last days.
 */
function twoWeeks(title: string, unit: string, now: (number | null)[], before: number[]) {
  // A null in `now` stands for a day without a figure yet and is passed on as null, not turned
  // into 0. For 'Svinn' the sixth point becomes { label: 'lø.', value: null, previous: 3.9,
  // previousLabel: 'lø. forrige uke' }. The figures for sold loaves add up to the 3 840 in the
  // texts, so change them together.
  const points = DAYS.map((label, index) => ({
    label,
    value: now[index],
    previous: before[index],
    previousLabel: `${label} forrige uke`,
  }))
  // These two labels name the whole series, while the `previousLabel` inside a point names a
  // single day of the earlier week.
  return { title, unit, currentLabel: 'Denne uka', previousLabel: 'Forrige uke', points }
}

/** The bakery's week beside the one before. */
export const weeklyReport = () => ({
  fallback: 'Ukerapport: 3 840 brød, 3,1 % svinn',
  presentation: {
    version: 1,
    title: 'Mindre svinn, flere brød',
    subtitle: 'Ukerapport',
    date: 'Mandag til lørdag',
    slides: [
      {
        title: 'Uka i korte trekk',
        label: 'Oversikt',
        text: 'Nytt mel og jevnere ovner ga mindre svinn. Torsdag var den beste dagen siden påske.',
        metrics: [
          { label: 'Brød solgt', value: '3 840', change: '+5 % fra forrige uke', tone: 'good' },
          { label: 'Svinn', value: '3,1 %', change: '−1,4 prosentpoeng', tone: 'good' },
          { label: 'Ovn 3', value: '2 døgn ute', change: 'Service onsdag kl. 10', tone: 'attention' },
        ],
      },
      {
        title: 'Svinnet faller, mest tidlig i uka',
        label: 'Svinn',
        charts: [
          twoWeeks('Svinn', '%', [4.1, 3.6, 2.9, 2.4, 2.8, null], [5.2, 5, 4.6, 4.1, 4.3, 3.9]),
          twoWeeks('Kastet', 'brød', [24, 21, 18, 20, 22, null], [29, 27, 26, 28, 30, 24]),
        ],
        notes: ['Lørdagens svinn telles mandag morgen.', 'Det nye melet trenger en halv desiliter mer vann per kilo.'],
      },
      {
        title: 'Hotellene kjøper mer',
        label: 'Salg',
        text: 'Butikken selger som før. Veksten kommer fra tre faste kunder.',
        metrics: [
          { label: 'Butikk', value: '1 910', change: 'Som forrige uke' },
          { label: 'Faste kunder', value: '1 930', change: '+13 %', tone: 'good' },
        ],
        charts: [twoWeeks('Solgte brød', 'brød', [585, 583, 620, 833, 786, 433], [560, 540, 565, 683, 697, 615])],
      },
      {
        title: 'Slik settes deigen med det nye melet',
        label: 'Film',
        media: [
          {
            url: 'https://www.youtube.com/results?search_query=surdeig',
            title: 'Surdeig fra bunnen av',
            caption: 'Fire minutter. Se den før første vakt med det nye melet.',
          },
        ],
      },
    ],
  },
})

/** Something that the assistant would like to do, and a leader decides. */
export function proposalCard(id: string, title: string, about: string) {
  // Approval and rejection post to the same path, and only `decision` in the body tells them
  // apart. The id is inserted without encoding, so it must already fit as one segment of a path.
  const path = `/api/team-chat/operator/proposals/${id}/decide`
  // Only the two 'post' items carry the path; the 'prompt' item just offers text, with the title
  // in lower case because it lands in the middle of a sentence: 'Ny pris' gives 'Hei! Angående ny
  // pris: '. Rejecting is the one choice with a `confirm` step, which lists reasons.
  return {
    fallback: `Forslag: ${title}`,
    blocks: [
      { type: 'heading', eyebrow: 'Forslag fra Nuvra', badge: 'Til avgjørelse', title, tone: 'brand' },
      { type: 'text', text: about },
      {
        type: 'actions',
        items: [
          {
            kind: 'post',
            title: 'Godkjenn',
            path,
            body: { decision: 'approve' },
            success: 'Forslaget er godkjent',
            onConflict: { title: 'Godkjenn likevel', body: { anyway: true } },
          },
          { kind: 'prompt', title: 'Svar kunden', text: `Hei! Angående ${title.toLowerCase()}: ` },
          {
            kind: 'post',
            title: 'Avvis',
            style: 'danger',
            path,
            body: { decision: 'reject' },
            confirm: {
              title: 'Nuvra foreslår ikke det samme igjen denne måneden.',
              confirmTitle: 'Avvis forslaget',
              reasonField: 'reason',
              reasons: ['For dyrt', 'Passer ikke nå', 'Kunden har ikke bedt om det'],
            },
            success: 'Forslaget er avvist',
            onConflict: { title: 'Avvis likevel', body: { anyway: true } },
          },
        ],
      },
    ],
  }
}

/** A post from elsewhere, as a message carries it. */
export function sharedPost(picture: string): string {
  // `shares` is null rather than left out, because JSON.stringify keeps null but drops undefined;
  // the result thus still has the key, without a number.
  const socialPost = {
    version: 1,
    platform: 'instagram',
    author: { name: 'Solbakken Bakeri', handle: 'solbakkenbakeri', followers: 2140 },
    caption: 'Fredag er kakedag 🎂 Anders har laget suksessterte, og den varer neppe til kl. 12.',
    media: [{ kind: 'image', url: picture }],
    permalink: 'https://www.instagram.com/explore/tags/fredagskake/',
    postedAt: '2027-05-14T08:30:00Z',
    stats: { likes: 214, comments: 18, shares: null },
  }
  // The shorthand wraps the post in an object whose single key is `socialPost`. JSON.stringify
  // escapes line breaks inside strings, so no value can start a line of its own and close the
  // block early. The fences need their own lines, hence the line breaks around the JSON.
  return `Vi er på nett! 😄\n\`\`\`kort\n${JSON.stringify({ socialPost }, null, 2)}\n\`\`\``
}
