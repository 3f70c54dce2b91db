/*
 * Fills a workspace with example mail by writing straight into the mailboxes. Letters go through
 * `store` and not `send`, so each lands in just the mailbox named, with a time chosen relative to
 * one reading of the clock. `store` returns the thread it used, and handing that number back puts
 * the next letter in the same conversation. Size 'small' stops after the invoice and the breakfast
 * thread; other sizes add the newsletter, some single letters and 300 older offers.
 */
import type { Core, Example } from '../../core/core.ts'
import { document } from '../../sample/files.ts'
import { cakePicture } from '../pictures.ts'
import { createMailboxes, type Letter, type Mailbox } from './mailboxes.ts'

const HOUR = 3_600_000
const DAY = 24 * HOUR

const HOTEL = { name: 'Hotell Fjellstua', email: 'frokost@fjellstua.example' }
const MILL = { name: 'Mølla på Toten', email: 'ordre@molla.example' }

/** Ingrid has two mailboxes and Jonas one; nobody else has connected any. */
export function sampleMail(core: Core, { size, email }: Example): void {
  const { clock, db, files } = core
  const mailboxes = createMailboxes(core)
  const [ingrid, jonas] = [email('Ingrid'), email('Jonas')]
  const own = mailboxes.open({
    owner: ingrid, id: 'primary', address: ingrid, name: 'Ingrid', color: '#3176b4', is_primary: true,
  })
  // Without `is_primary` it is opened with 0, which puts it after Ingrid's primary mailbox in the
  // list that `of` returns.
  const shop = mailboxes.open({
    owner: ingrid, id: 'bakeriet', address: 'post@solbakken.example', name: 'Bakeriet', color: '#5a9459',
  })
  // The id 'primary' occurs twice, which the table allows because its key is owner and id
  // together.
  const his = mailboxes.open({ owner: jonas, id: 'primary', address: jonas, name: 'Jonas', color: '', is_primary: true })
  const now = clock.now()

  // The bytes must be stored before the letter is written, since the letter keeps only a
  // description of the file and what `files.store` returned for it.
  const invoice = document('faktura-4417.pdf', ['Faktura 4417', 'Rugmel, 40 sekker', '14 375 kr', 'Forfall om 4 dager'])
  const pdf = {
    filename: invoice.name,
    content_type: invoice.contentType,
    size_bytes: invoice.bytes.length,
    file: files.store(invoice.bytes, invoice.name, invoice.contentType),
  }
  // No thread and no read flag are given, so this letter opens a thread of its own and stays
  // unread.
  mailboxes.store(own, 'inbound', {
    from: MILL,
    to: [ingrid],
    subject: 'Leveringen av rugmel kommer torsdag',
    text: 'Hei Ingrid!\n\nBilen er hos dere torsdag før klokken sju. Fakturaen ligger ved.\n\nHilsen Mølla på Toten',
    files: [pdf],
    at: now - HOUR,
  })
  writeBreakfast(mailboxes, own, now)
  if (size === 'small') return

  // These letters are kept or dropped together, and the many inserts share one commit.
  db.transaction(() => {
    mailboxes.store(own, 'inbound', {
      from: { name: 'Bakerbladet', email: 'nyhetsbrev@bakerbladet.example' },
      to: [ingrid],
      subject: 'Ukens nytt om surdeig',
      text: 'Surdeig på tre dager, og vinneren av årets kake.',
      html: NEWSLETTER,
      at: now - 3 * HOUR,
    })
    mailboxes.store(shop, 'inbound', {
      from: { name: 'Vilde Naustdal', email: 'vilde@kafemaken.example' },
      to: [shop.address, 'Åse Østby <ase.ostby@solbakken.example>'],
      cc: ['bestilling@kafemaken.example'],
      subject: 'Re: Kaker til lørdag',
      text: 'Ja takk, vi tar begge. Se gjerne https://kafemaken.example/meny\n\n'
        + 'Den tor. 3. des. kl. 10:12 skrev Bakeriet <post@solbakken.example>:\n'
        + '> Vi har to sjokoladekaker igjen.\n> Vil dere ha dem?',
      at: now - 5 * HOUR,
    })
    mailboxes.store(his, 'inbound', {
      from: MILL, to: [jonas], subject: 'Prøver av nytt speltmel', text: 'Si fra om du vil ha en sekk til.', at: now - DAY,
    })
    // Each fourth number goes to the shop: 75 of the 300 offers there and 225 in Ingrid's own
    // mailbox.
    for (let number = 1; number <= 300; number += 1) writeOlder(mailboxes, number % 4 ? own : shop, number, now)
  })
}

const BREAKFAST = [
  'Kan dere levere rundstykker til 40 gjester på lørdag?',
  'Det kan vi. Halvparten grove?',
  'Ja, og gjerne noen uten melk.',
  'Ti uten melk går fint. De kommer i en egen pose.',
  'Én av gjestene tåler ikke sesam. Er det sesam på de grove?',
  'Vi baker de grove uten sesam denne gangen.',
  'Supert! Når er dere her?',
  'Klokken halv sju, ved kjøkkeninngangen.',
  'Da står Gunnar klar der.',
  'Tusen takk, vi gleder oss!',
]

/** One of the ten was never read: it came while somebody looked at another. */
function writeBreakfast(mailboxes: ReturnType<typeof createMailboxes>, mailbox: Mailbox, now: number): void {
  // Zero makes the first `store` open a new thread. Its number then replaces the zero, so the nine
  // letters that follow join it.
  let thread = 0
  for (const [index, text] of BREAKFAST.entries()) {
    // Not simply the odd ones: the hotel writes both of the last two letters, at index 8 and 9.
    const isMine = index === 1 || index === 3 || index === 5 || index === 7
    // The letters are two hours apart, from 48 hours before now for index 0 to 30 hours before now
    // for index 9. Only the last has a cc; for the others the spread of `false` adds nothing.
    const mail: Letter = {
      from: isMine ? { name: 'Ingrid Aune', email: mailbox.address } : HOTEL,
      to: [isMine ? `${HOTEL.name} <${HOTEL.email}>` : mailbox.address],
      ...(index === 9 && { cc: ['Gunnar Stranda <gunnar@fjellstua.example>'] }),
      subject: index ? 'Re: Rundstykker til 40 gjester?' : 'Rundstykker til 40 gjester?',
      text,
      at: now - 2 * DAY + index * 2 * HOUR,
    }
    // Index 4, the question about sesame, is the one stored as unread. For outbound letters the
    // flag makes no difference, because `store` marks those as read anyway.
    thread = mailboxes.store(mailbox, isMine ? 'outbound' : 'inbound', mail, thread, index !== 4)
  }
}

/**
 * Seven goods against 23 suppliers: a pair comes back only after 161 offers, and the number in the
 * subject still tells such offers apart.
 */
const GOODS = ['hvetemel', 'smør', 'rosiner', 'kardemomme', 'egg', 'mandler', 'gjær']

/**
 * Everything about an offer follows from its number, so each run gives the same mail. Number 12
 * goes to the shop, offers 'mandler' (12 % 7 = 5) from 'Grossist 12' as 'Tilbud 1012', and arrives
 * 72 + 84 = 156 hours before now. As 12 is divisible by 6, a reply follows an hour later.
 */
function writeOlder(mailboxes: ReturnType<typeof createMailboxes>, mailbox: Mailbox, number: number, now: number): void {
  const goods = GOODS[number % GOODS.length]!
  const supplier = { name: `Grossist ${number % 23}`, email: `salg${number % 23}@grossist.example` }
  // Number 1 is 79 hours old and number 300 about 90 days, so all of them are older than the
  // breakfast thread.
  const at = now - 3 * DAY - number * 7 * HOUR
  // The zero opens a new thread for each offer, and `true` marks it as read on arrival.
  const thread = mailboxes.store(mailbox, 'inbound', {
    from: supplier,
    to: [mailbox.address],
    subject: `Tilbud ${1000 + number}: ${goods}`,
    text: `Hei!\n\nVi har ${goods} på lager til en god pris denne måneden. Si fra hvor mye dere trenger.`,
    at,
  }, 0, true)
  // Fifty of the 300 offers get past this line and are answered.
  if (number % 6) return
  mailboxes.store(mailbox, 'outbound', {
    from: { name: 'Ingrid Aune', email: mailbox.address },
    to: [supplier.email],
    subject: `Re: Tilbud ${1000 + number}: ${goods}`,
    text: 'Ti kilo, takk.',
    at: at + HOUR,
  }, thread)
}

/** Does what newsletters do: pictures from elsewhere, a hidden one that counts readers, a map, and a wish for the whole window. */
const NEWSLETTER = `<!doctype html>
<html><head><title>Bakerbladet</title><style>
  .page { min-height: 100vh; background: #fff7ec; font-family: Georgia, serif }
  .box { max-width: 560px; margin: 0 auto; padding: 24px }
  h1 { color: #9e5523 } .button { display: inline-block; padding: 10px 18px; background: #152022; color: #fff }
</style></head><body><div class="page"><div class="box">
  <h1>Ukens nytt om surdeig</h1>
  <p>En god surdeig trenger tid, ikke tilsetninger. Vi har besøkt fem bakerier som lar den hvile i tre dager.</p>
  <p><img src="${cakePicture(20)}" width="480" height="320" usemap="#kake" alt="Årets kake"></p>
  <map name="kake"><area shape="rect" coords="0,0,240,320" href="https://bakerbladet.example/kake" alt="Oppskriften"></map>
  <p>Årets kake kommer fra Molde. <a class="button" href="https://bakerbladet.example/surdeig">Les mer</a></p>
  <details><summary>Tre raske tips</summary><p>Hold deigen lun.</p><p>Mat den hver dag.</p><p>Vent.</p></details>
  <p><a href="mailto:redaksjonen@bakerbladet.example">Skriv til oss</a></p>
  <img src="${cakePicture(1)}?leser=ingrid" width="1" height="1" alt="">
</div></div></body></html>`
