/** `node workspace-server/areas/documents/receipt.mjs`: draws the till receipt of the examples, as a telephone sees it. */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import sharp from 'sharp'

// The numbers of the invoice "skruer".
const ROWS = [
  ['Hyllebærer 6 x 39,92', '239,52'],
  ['Skruer, pakke 2 x 55,20', '110,40'],
  ['Maling, hvit, 3 l', '319,20'],
  ['Sum uten mva', '669,12'],
  ['Mva 25 %', '167,28'],
]
/**
 * The amounts are plain text and nothing adds them up, so a changed row means changing the sums by
 * hand: 239,52 + 110,40 + 319,20 = 669,12, and with 167,28 in tax 836,40.
 */
const page = `<style>
  body { margin: 0; width: 900px; height: 1200px; background: repeating-linear-gradient(92deg, #8a6444 0 90px, #7c5839 92px 170px) }
  main { position: absolute; left: 190px; top: 110px; width: 430px; padding: 44px; rotate: -3deg; background: #fbfaf6;
    box-shadow: 0 18px 40px #0008; color: #222; font: 24px/1.7 monospace }
  h1, p { margin: 0 0 18px; text-align: center; font-size: 30px } p { font-size: 20px }
  div { display: flex; justify-content: space-between; font-size: 21px } div:last-of-type { margin-top: 20px; font-size: 32px; font-weight: bold }
</style><main><h1>JERNVARE SENTRUM</h1><p>6002 Ålesund<br>Org.nr. 101 540 368<br>Kvittering 77120</p>
${ROWS.map(([text, amount]) => `<div><span>${text}</span><span>${amount}</span></div>`).join('')}
<div><span>TOTAL</span><span>836,40</span></div><p><br>Betalt med kort<br>Takk for handelen!</p></main>`

/**
 * playwright-core brings no browser of its own, so one must be installed at this path or named in
 * the variable.
 */
const browser = await chromium.launch({ executablePath: process.env.ZELTO_ENGINE ?? '/usr/bin/chromium' })
/**
 * The same size as the page's body, so the table top fills the picture.
 */
const tab = await browser.newPage({ viewport: { width: 900, height: 1200 } })
await tab.setContent(page)
/**
 * The slight blur takes away the sharpness of a screenshot.
 */
const picture = await sharp(await tab.screenshot()).blur(0.6).webp({ quality: 70 }).toBuffer()
await browser.close()
writeFileSync(join(import.meta.dirname, 'receipt.webp'), picture)
