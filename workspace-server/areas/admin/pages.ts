/**
 * Spells out the pages of the menu from a compact table of sections, for the catalog, for checking
 * the rules and for the example data. The address serves as the key of a page in the rules, so
 * renaming one leaves stored rules without their page.
 */
export type Page = { href: string; section: string; sectionLabelKey?: string; adminOnly: boolean; hidden: boolean }

/**
 * `ordrer` under `salg` becomes `/salg/ordrer`. Names are split at single spaces, and their order
 * is that of the menu.
 */
const SECTIONS: Readonly<Record<string, string>> = {
  salg: 'ordrer tilbud kunder priser kampanjer abonnement rabatter retur',
  innkjøp: 'leverandører bestillinger mottak avtaler varsler prisliste',
  lager: 'beholdning plukking telling flytting holdbarhet lokasjoner svinn etiketter',
  økonomi: 'fakturaer bilag betaling lønn reiseregninger budsjett rapporter mva avstemming',
  produksjon: 'planer oppskrifter ovner kvalitet skift vedlikehold',
  transport: 'ruter biler sjåfører sporing bomturer drivstoff verksted',
  kundeservice: 'saker kredittkontroll godkjenninger maler svartider tilbakemeldinger evalueringer',
  oppsett: 'brukere roller selskaper integrasjoner nøkler logg varsling språk merkevare',
}

/** Pages of the web app, in the order of its menu. */
export const PAGES: readonly Page[] = Object.entries(SECTIONS).flatMap(([section, names]) =>
  names.split(' ').map(name => ({
    href: `/${section}/${name}`,
    section: `meny.${section}`,
    ...(section === 'oppsett' && { sectionLabelKey: 'meny.systemoppsett' }),
    adminOnly: section === 'oppsett' && name !== 'språk',
    hidden: name === 'nøkler' || name === 'svinn' || name === 'bomturer',
  })))
