/**
 * What artifact pages can belong to: the company's products, and the modules of its menu. Pages name them by key, so a
 * key never leaves these tables: whoever takes one out makes its pages unreadable.
 */

/** Key and name of each product. */
export const productRegistry: Readonly<Record<string, string>> = {
  chat: 'Zelto Chat',
  drive: 'Zelto Drive',
  artifacts: 'Zelto Artifacts',
  nuvra: 'Nuvra',
  meetings: 'Zelto Møter',
  mail: 'Zelto Mail',
  calendar: 'Zelto Kalender',
  documents: 'Dokumentmottak',
  vouchers: 'Bilagsflyt',
  pay: 'Zelto Pay',
  vault: 'Team-hvelv',
  tv: 'Zelto TV',
  marivent: 'Marivent',
  commerce: 'Nettbutikk',
  analytics: 'Eierinnsikt',
  platform: 'Plattform',
}

/** Other names of the products, in lower case with "_" between the words. */
export const productAliases: Readonly<Record<string, string>> = {
  meldinger: 'chat',
  chatten: 'chat',
  filer: 'drive',
  files: 'drive',
  sider: 'artifacts',
  artifact: 'artifacts',
  assistent: 'nuvra',
  assistant: 'nuvra',
  moter: 'meetings',
  meet: 'meetings',
  e_post: 'mail',
  epost: 'mail',
  inbox: 'mail',
  kalender: 'calendar',
  dokumenter: 'documents',
  bilag: 'vouchers',
  betaling: 'pay',
  hvelv: 'vault',
  skjermer: 'tv',
  partnerportal: 'marivent',
  portal: 'marivent',
  webshop: 'commerce',
  innsikt: 'analytics',
  zelto: 'platform',
  felles: 'platform',
}

/** Key and name of the menu's modules: the work areas, then the systems that the workspace connects to. */
export const moduleLabels: Readonly<Record<string, string>> = {
  sales: 'Salg',
  customers: 'Kunder',
  customerService: 'Kundeservice',
  marketing: 'Markedsføring',
  purchasing: 'Innkjøp',
  inventory: 'Lager',
  logistics: 'Logistikk',
  production: 'Produksjon',
  projects: 'Prosjekter',
  stores: 'Butikker',
  accounting: 'Regnskap',
  creditControl: 'Kredittkontroll',
  payroll: 'Lønn',
  staff: 'Personal',
  timeSheets: 'Timeføring',
  contracts: 'Avtaler',
  safety: 'HMS og kvalitet',
  reports: 'Rapporter',
  pointOfSale: 'Kassesystem',
  bankConnection: 'Bankkobling',
  invoiceExchange: 'EHF-faktura',
  altinn: 'Altinn',
  slack: 'Slack',
}
