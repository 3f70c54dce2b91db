/*
 * Fills two mailboxes of one company with threads, and adds two chats from its bot. Subject,
 * sender, age, reader state and assignee all follow from the thread's number, so the same size
 * gives the same threads, with times relative to the clock. The bot chats are written by hand
 * through handOver.
 */
import type { Core, Example } from '../../core/core.ts'

const HOUR = 3_600_000

const CUSTOMERS = [
  ['Vilde Naustdal', 'vilde@kafemaken.example'],
  ['Gunnar Stranda', 'gunnar@fjellstua.example'],
  ['Sunnmøre Barnehage', 'kjokken@sunnmorebhg.example'],
  ['Torunn Giske', 'torunn.giske@epost.example'],
  ['Brosundet Selskapslokaler', 'fest@brosundet.example'],
] as const

const ORDERS = [
  ['Bløtkake til lørdag', 'Vi blir tolv stykker. Rekker dere en bløtkake med jordbær til lørdag klokken to?'],
  ['Rundstykker hver fredag', 'Kan vi få førti rundstykker levert hver fredag fra neste uke?'],
  ['Er skolebrødet uten nøtter?', 'En av oss tåler ikke nøtter. Er skolebrødet trygt?'],
  ['Endre leveringen på torsdag', 'Vi åpner først klokken ti på torsdag. Kan bilen komme litt senere?'],
  ['Manglet to kringler', 'Vi fikk åtte kringler i dag, men bestilte ti.'],
] as const
const INVOICES = [
  ['Faktura med feil adresse', 'Fakturaen står på den gamle adressen vår. Kan dere sende en ny?'],
  ['Spørsmål om purring', 'Vi betalte forrige uke, og fikk likevel en purring.'],
  ['EHF i stedet for PDF', 'Kan vi få fakturaene som EHF fra nå av?'],
] as const

/** Seventy threads in two shared mailboxes, a third of them Marte's, and two chats that the bot has handed over. */
export function sampleCases({ clock, db }: Core, { size, email }: Example): void {
  const marte = email('Marte')
  const now = clock.now()
  // The id is also the first part of the address, and threads refer to the mailbox by it.
  const mailbox = (id: string) =>
    db.run('INSERT INTO case_mailboxes VALUES (?, ?, ?)', 'solbakken', id, `${id}@solbakken.example`)
  mailbox('ordre')
  mailbox('faktura')

  const count = size === 'full' ? 70 : 34
  for (let number = 0; number < count; number += 1) {
    // Every fourth thread, numbers 3, 7, 11 and on, is about an invoice and goes to that mailbox.
    const isInvoice = number % 4 === 3
    const about = isInvoice ? INVOICES : ORDERS
    // Number 7 is an invoice: 7 / 4 + 7 is 8.75, rounded down to 8, and 8 % 3 is 2, which picks
    // the question about EHF. The remainder keeps the index inside the list, which is what the
    // exclamation mark relies on.
    const [subject, question] = about[Math.floor(number / 4 + number) % about.length]!
    const [name, address] = CUSTOMERS[number % CUSTOMERS.length]!
    const asked = { from_name: name, from_email: address, body_text: `Hei!\n\n${question}\n\nHilsen ${name}` }
    // Greets with the first word of the name, so Vilde Naustdal becomes Vilde. This message has
    // body_html where the customer's has body_text, so both forms occur.
    const answered = {
      from_name: 'Marte Lien',
      from_email: marte,
      body_html: `<p>Hei ${name.split(' ')[0]}!</p><p>Det ordner vi. <b>Takk</b> for at du sa fra.</p><p>Hilsen Marte<br>Solbakken Bakeri</p>`,
    }
    // The five newest threads are unread and hold just the question, and the older ones have
    // Marte's answer as well. Threads lie five hours apart: number 0 is 1 hour old and number 1 is
    // 6. Marte has numbers 1, 4, 7 and on, which makes 23 of 70 or 11 of 34.
    db.run(
      `INSERT INTO case_threads (thread_id, company, connection_id, subject, snippet, from_name, from_email, unread_count,
         last_received_at, assignee, queue, messages) VALUES (?, 'solbakken', ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      `sak-${number + 1}`,
      isInvoice ? 'faktura' : 'ordre',
      subject,
      question,
      name,
      address,
      number < 5 ? 1 : 0,
      clock.iso(now - (number * 5 + 1) * HOUR),
      number % 3 === 1 ? marte : null,
      subject === 'Spørsmål om purring' ? 'credit' : null,
      JSON.stringify(number < 5 ? [asked] : [asked, answered]),
    )
  }

  // Escalate is set to 1 for both, and draft_preview is left out. The hours decide the order in
  // the list, newest first, so the chat about sesame at 2 hours comes before the cake at 26.
  const handOver = (id: string, subject: string, reason: string, draft: string, hours: number) =>
    db.run(
      `INSERT INTO case_handoffs (case_id, company, category, escalate, escalate_reason, subject, updated_at, gemini_draft_html)
       VALUES (?, 'solbakken', 'customer_bot', 1, ?, ?, ?, ?)`,
      id,
      reason,
      subject,
      clock.iso(now - hours * HOUR),
      draft,
    )
  handOver(
    'bot:allergi',
    'Er det sesam i julebrødet?',
    'Spørsmål om allergener skal et menneske svare på.',
    `<p><b>Kunde:</b> Datteren min er allergisk mot sesam. Er det sesam i julebrødet?</p>
     <p><b>Nettbutikken:</b> Det vil jeg ikke gjette på. En av oss svarer deg så fort vi kan.</p>`,
    2,
  )
  handOver(
    'bot:kake',
    'Bilde på kaken',
    'Kunden vil sende et bilde som skal trykkes på marsipan.',
    `<p><b>Kunde:</b> Kan dere trykke et bilde på kaken?</p><p><b>Nettbutikken:</b> Ja! Hvor mange skal spise av den?</p>
     <p><b>Kunde:</b> Rundt tjue. Hvor sender jeg bildet?</p>`,
    26,
  )
}
