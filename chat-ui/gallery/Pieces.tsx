/*
 * Lays out the building blocks of the kit on one scrolling page, grouped in titled sections, with
 * sample content and in several states. Each section keeps its own state, so playing with one
 * leaves the others alone. The exception is the notice store, which the page creates and hands
 * both to the section that raises notices and to the toast that shows them. The sections on
 * colours and icons draw their entries from lists, and the last section crashes on purpose inside
 * an error boundary.
 */
import { useState, type ReactNode } from 'react'
import { createNoticeStore } from '../../chat-core/notices/notices.ts'
import { Icon, iconGlyphs, type IconName } from '../icons/index.ts'
import {
  BackHeader, Column, ConfirmDialog, CountBadge, EmptyText, ErrorBoundary, ErrorLine, FilterChip, IconButton, IconTile,
  LabeledChipGroup, LabelValueRow, LiveText, Middle, NoticeToast, OptionChips, PillButton, PrimaryPillButton,
  PromptDialog, RadioGroup, Row, ScreenTitleBar, ScrollArea, SearchField, SectionHeader, SectionLabel, Sheet, SheetItem,
  Spinner, StatTile, StatusPill, Switch, TabStrip, Text, TextArea, TextButton, TextField, type Point,
} from '../kit/index.ts'
import { useTheme } from '../theme/index.ts'
import { Cards } from './Cards.tsx'
import styles from './gallery.module.css'

/**
 * The toast is a sibling of the scroll area and not a child of it, so it is no part of the
 * scrolled content.
 */
export function Pieces() {
  // The initializer function makes the store once per mounted page; calling createNoticeStore
  // directly in the body would make a new one on each render and lose the notices. When main.tsx
  // shows two schemes side by side, the page is mounted twice and each pane has a store of its
  // own.
  const [notices] = useState(() => createNoticeStore())
  return (
    <>
      <ScrollArea className={styles.scroller}>
        <main className={styles.page}>
          <ScreenTitleBar title="Byggeklosser" brand={<StatusPill label="Utvikling" tone="accent" />} onMenu={() => {}} />
          <Sheets />
          <Buttons />
          <Fields />
          <Choices />
          <Tabs />
          <Texts />
          <Notices notices={notices} />
          <Lists />
          <Section title="Kort"><Cards /></Section>
          <Colours />
          <Icons />
          <Crash />
        </main>
      </ScrollArea>
      <NoticeToast notices={notices} />
    </>
  )
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className={styles.section}>
      <SectionHeader label={title} />
      {children}
    </section>
  )
}

/**
 * Only the two menus carry a point, because they open where the button was pressed. Checking
 * `kind` narrows the type, so `open.at` can be read in the menu branches and is a type error in
 * the others. A new surface that needs an anchor belongs in the first half of the union.
 */
type Open = { kind: 'menu' | 'long menu'; at: Point } | { kind: 'dialog' | 'wide' | 'sheet' | 'prompt' | 'confirm' }

/**
 * One value says which surface is open, so opening one replaces another and a single `close`
 * serves them all. The first button reaches the same menu in two ways: a press hands over an
 * object with the anchor, while `onMenu` hands over the point itself.
 */
function Sheets() {
  const [open, setOpen] = useState<Open | null>(null)
  // Lives here and not in the dialog's content, so a typed name is still there when the dialog is
  // closed and opened again. The create button trims it before the check: a name of only spaces
  // counts as empty and leaves the button disabled.
  const [name, setName] = useState('')
  // The anchor of the template menu, or null while it is closed. It is separate from `open`
  // because this menu stands on top of the dialog: storing it in `open` would replace the dialog
  // instead of covering it.
  const [templates, setTemplates] = useState<Point | null>(null)
  const close = () => setOpen(null)
  return (
    <Section title="Menyer og dialoger">
      <Row gap="sm" wrap>
        <PillButton
          label="Handlinger"
          icon="more"
          onPress={({ anchor }) => setOpen({ kind: 'menu', at: anchor })}
          onMenu={at => setOpen({ kind: 'menu', at })}
        />
        <PillButton label="Lang meny" onPress={({ anchor }) => setOpen({ kind: 'long menu', at: anchor })} />
        <PillButton label="Dialog" onPress={() => setOpen({ kind: 'dialog' })} />
        <PillButton label="Bred dialog" onPress={() => setOpen({ kind: 'wide' })} />
        <PillButton label="Ark" onPress={() => setOpen({ kind: 'sheet' })} />
        <PillButton label="Spørsmål" onPress={() => setOpen({ kind: 'prompt' })} />
        <PillButton label="Slett …" tone="danger" icon="delete" onPress={() => setOpen({ kind: 'confirm' })} />
      </Row>
      {open?.kind === 'menu' && (
        <Sheet role="menu" title="Prosjekt Fjord" anchor={open.at} onClose={close}>
          <SheetItem icon="reply" label="Svar" onPress={close} />
          <SheetItem icon="forward" label="Videresend" onPress={close} />
          <SheetItem icon="pin" label="Fest" onPress={close} />
          <SheetItem icon="mute" label="Varsler" value="Av til i morgen" chevron onPress={close} />
          <SheetItem icon="🎉" label="Reaksjon" onPress={close} />
          <SheetItem icon="delete" label="Slett" danger onPress={close} />
        </Sheet>
      )}
      {open?.kind === 'long menu' && (
        <Sheet anchor={open.at} onClose={close}>
          {Array.from({ length: 40 }, (_, index) => (
            <SheetItem key={index} icon="company" label={`Selskap ${index + 1}`} onPress={close} />
          ))}
        </Sheet>
      )}
      {open?.kind === 'dialog' && (
        <Sheet dialog role="dialog" title="Ny gruppe" onClose={close}>
          <Column gap="lg">
            <TextField label="Navn" value={name} onChange={setName} autoFocus placeholder="For eksempel Prosjekt Fjord" />
            <TextArea label="Beskrivelse" hint="Vises øverst i samtalen." />
            <Row gap="sm" justify="flex-end">
              <PillButton label="Mal" icon="chevron-down" onPress={({ anchor }) => setTemplates(anchor)} />
              <PillButton label="Avbryt" onPress={close} />
              <PrimaryPillButton label="Opprett" disabled={!name.trim()} onPress={close} />
            </Row>
          </Column>
        </Sheet>
      )}
      {templates && (
        <Sheet title="Mal" anchor={templates} onClose={() => setTemplates(null)}>
          {['Prosjekt', 'Kunde'].map(template => (
            <SheetItem
              key={template}
              label={template}
              onPress={() => {
                // Fills the name field of the dialog underneath, which reads the same state and
                // replaces whatever was typed there.
                setName(template)
                // Closes the template menu alone. Calling `close` here would take the dialog away
                // and leave the menu standing.
                setTemplates(null)
              }}
            />
          ))}
        </Sheet>
      )}
      {open?.kind === 'wide' && (
        <Sheet dialog size="wide" role="dialog" title="Hurtigtaster" onClose={close}>
          {Array.from({ length: 40 }, (_, index) => (
            <LabelValueRow key={index} label={`Handling ${index + 1}`} value={`⌘ ${index + 1}`} />
          ))}
        </Sheet>
      )}
      {open?.kind === 'sheet' && (
        <Sheet title="Vis samtaler fra" onClose={close}>
          <SheetItem icon="company" label="Alle selskaper" value="12" onPress={close} />
          <SheetItem icon="person" label="Direktemeldinger" hint="Samtaler utenfor selskapene" onPress={close} />
          <SheetItem icon="signout" label="Logg ut" danger onPress={close} />
        </Sheet>
      )}
      {open?.kind === 'prompt' && (
        <PromptDialog title="Ny mappe" label="Navn" confirm="Opprett" onSubmit={close} onClose={close} />
      )}
      {open?.kind === 'confirm' && (
        <ConfirmDialog
          title="Slette meldingen?"
          message="Meldingen forsvinner for alle i samtalen."
          confirmLabel="Slett"
          onConfirm={() => {}}
          onClose={close}
        />
      )}
    </Section>
  )
}

/**
 * Puts the variants next to each other: primary, plain, dangerous, small, busy and disabled.
 * Buttons without a handler are there for their looks.
 */
function Buttons() {
  // Starts false and is set by the first press on the send button, so both the idle and the busy
  // look can be seen. Nothing sets it back; mounting the page again does.
  const [busy, setBusy] = useState(false)
  // Picks both the glyph and the selected look of the star, so the two cannot disagree. It starts
  // as true to show the filled star at once.
  const [starred, setStarred] = useState(true)
  return (
    <Section title="Knapper">
      <Row gap="sm" wrap>
        <PrimaryPillButton label="Logg inn" onPress={() => {}} />
        <PrimaryPillButton label="Send" busy={busy} onPress={() => setBusy(true)} />
        <PrimaryPillButton label="Lagre" disabled />
        <PillButton label="Avbryt" />
        <PillButton label="Inviter" icon="invite" />
        <PillButton label="Fjern" tone="danger" icon="close" />
        <PillButton label="Fjern" tone="danger" disabled />
        <PillButton small label="Del" />
        <TextButton>Vis alle</TextButton>
      </Row>
      <Row gap="xs">
        <IconButton icon="search" label="Søk" />
        <IconButton icon="video" label="Videomøte" />
        <IconButton icon={starred ? 'star-filled' : 'star'} label="Favoritt" selected={starred} onPress={() => setStarred(!starred)} />
        <IconButton icon="more" label="Flere valg" />
        <IconButton icon="mic" label="Mikrofon" disabled />
      </Row>
    </Section>
  )
}

/**
 * The search field is controlled by state, while the text fields beside it get at most a
 * `defaultValue` and keep what is typed themselves.
 */
function Fields() {
  // Starts with a word in it, so that the field is first seen filled; clearing it brings out the
  // placeholder.
  const [search, setSearch] = useState('faktura')
  return (
    <Section title="Felter">
      <div className={styles.columns}>
        <TextField label="E-post" type="email" placeholder="navn@firma.no" />
        <TextField label="Kode" defaultValue="12" error="Koden har seks sifre." />
        <SearchField aria-label="Søk i samtaler" value={search} onChange={setSearch} placeholder="Søk" />
        <TextField label="Organisasjonsnummer" disabled defaultValue="987 654 321" />
        <TextArea label="Melding" hint="Vokser med teksten." placeholder="Skriv her …" />
      </div>
    </Section>
  )
}

/**
 * Switches, radio buttons and chips, with the disabled and the overlong case among them. The chips
 * in the labelled group have fixed looks: their handlers do nothing, so pressing one does not
 * select it.
 */
function Choices() {
  // Drives two switches in opposite directions: the second shows `!on` and writes back the
  // negation of what it is given. Turning one on turns the other off, which shows both positions
  // at any time.
  const [on, setOn] = useState(true)
  // The union lists the same keys as the options below. A new option needs its key added here too,
  // or `setSound` will not accept it. The same goes for the filter on the next line.
  const [sound, setSound] = useState<'default' | 'chime' | 'none'>('default')
  const [filter, setFilter] = useState<'all' | 'unread' | 'groups'>('all')
  return (
    <Section title="Valg">
      <div className={styles.columns}>
        <div className={styles.card}>
          <Switch label="Vis innhold i varsler" description="Navn og tekst på låst skjerm" checked={on} onChange={setOn} />
          <Switch label="Vis i menylinjen" checked={!on} onChange={value => setOn(!value)} />
          <Switch label="Start ved innlogging" checked disabled onChange={() => {}} />
        </div>
        <div className={styles.card}>
          <RadioGroup
            label="Varsellyd"
            options={[
              { key: 'default', label: 'Standard' },
              { key: 'chime', label: 'Klokke', description: 'Kort og lys' },
              { key: 'none', label: 'Lydløs' },
            ]}
            value={sound}
            onChange={setSound}
          />
        </div>
      </div>
      <OptionChips
        options={[{ key: 'all', label: 'Alle' }, { key: 'unread', label: 'Uleste' }, { key: 'groups', label: 'Grupper' }]}
        value={filter}
        onChange={setFilter}
      />
      <LabeledChipGroup label="Roller">
        <FilterChip label="Økonomi" selected count={3} onPress={() => {}} />
        <FilterChip label="Salg" count={12} onPress={() => {}} />
        <FilterChip label="Et svært langt selskapsnavn som ikke får plass" maxWidth={180} onPress={() => {}} />
        <FilterChip label="Låst" disabled onPress={() => {}} />
        <FilterChip label="Bare et merke" size="sm" />
      </LabeledChipGroup>
      <Row gap="xs">
        <CountBadge count={3} />
        <CountBadge count={120} />
        <StatusPill label="Venter" />
        <StatusPill label="Godkjent" tone="ok" />
        <StatusPill label="Avvist" tone="bad" />
        <StatusPill label="Ny" tone="accent" />
      </Row>
    </Section>
  )
}

function Tabs() {
  // Shared by both strips, so choosing a tab in one moves the other along and the normal and the
  // dense layout can be compared in the same state.
  const [tab, setTab] = useState<'chat' | 'files' | 'tasks'>('chat')
  // `as const` keeps the keys as the literals 'chat', 'files' and 'tasks'. Without it they would
  // widen to string and no longer match the union that the tab state is written in. The entries
  // cover a three-digit badge, a one-digit badge and a glyph in place of a badge.
  const tabs = [
    { key: 'chat', label: 'Meldinger', badge: 100 },
    { key: 'files', label: 'Filer', badge: 3 },
    { key: 'tasks', label: 'Oppgaver', glyph: <Icon name="check" size={16} /> },
  ] as const
  return (
    <Section title="Faner">
      <TabStrip tabs={tabs} value={tab} onChange={setTab} />
      <TabStrip tabs={tabs} value={tab} onChange={setTab} dense align="stretch" />
    </Section>
  )
}

/**
 * The last two samples are made long on purpose: the phrase has three words, so 20 repeats give 60
 * words for the one-line text and 40 give 120 for the two-line text. Shorter samples might fit,
 * and then the cut would not show. The body text also holds a nested Text, to show that a tone can
 * change within a sentence.
 */
function Texts() {
  return (
    <Section title="Tekst">
      <Text size="pageTitle">God morgen, Kari</Text>
      <Text size="sectionTitle">Dagens samtaler</Text>
      <Text>Brødtekst i femten punkter, med <a href="#lenke">en lenke</a> og <Text tone="accent">farget tekst</Text>.</Text>
      <Text size="secondary" tone="muted">Sekundær tekst</Text>
      <Text size="meta" tone="faint">I går kl. 14.32</Text>
      <Text size="label" tone="muted">Merkelapp</Text>
      <Text lines={1}>Én linje som slutter med tre prikker når den blir for lang: {'fjord og fjell '.repeat(20)}</Text>
      <Text lines={2} tone="muted">To linjer, og så prikker: {'fjord og fjell '.repeat(40)}</Text>
    </Section>
  )
}

/**
 * Raises notices but does not draw them: they go into the store received from the page, and the
 * toast beside the scroll area shows them. Both must be given the same store, or the buttons here
 * would seem to do nothing.
 */
function Notices({ notices }: { notices: ReturnType<typeof createNoticeStore> }) {
  // Takes the two actions out of the store without subscribing, which is enough because this
  // section shows nothing of the store's content.
  const { show, dismiss } = notices.getState()
  // Zero gives the live text an empty string, so it is mounted with nothing to say. From the first
  // press on, each press changes the string, as from '1 nye meldinger' to '2 nye meldinger'.
  const [count, setCount] = useState(0)
  return (
    <Section title="Beskjeder">
      <Row gap="sm" wrap>
        <PillButton
          label="Vis feil"
          onPress={() => show({ key: 'react', text: 'Kunne ikke reagere', tone: 'error', retrying: false }, 0)}
        />
        <PillButton
          label="Vis nytt forsøk"
          onPress={() => {
            // The key is what ties this notice to its removal: the timer below dismisses by
            // 'delete', so the two strings must stay equal.
            show({ key: 'delete', text: 'Kunne ikke slette meldingen. Prøver igjen …', tone: 'info', retrying: true })
            // Plays the part of a retry that succeeds after four seconds, since no request is made
            // here.
            setTimeout(() => dismiss('delete'), 4000)
          }}
        />
        <PillButton label="Tell" onPress={() => setCount(count + 1)} />
        <LiveText text={count ? `${count} nye meldinger` : ''} />
        <Spinner />
        <Spinner size={28} label="Henter" />
      </Row>
      <ErrorLine text="Kunne ikke lagre endringene." />
      <ErrorLine text="Kunne ikke hente sidene." onRetry={() => {}} />
    </Section>
  )
}

/**
 * Keeps no state; the handlers that are given do nothing. The first card drops its padding with an
 * inline style, which wins over the class, so that the header and the rows reach the edges. The
 * same empty text appears twice, once with `loading`, to compare the two.
 */
function Lists() {
  return (
    <Section title="Lister og hoder">
      <div className={styles.columns}>
        <div className={styles.card} style={{ padding: 0 }}>
          <BackHeader
            title="Faktura 10482"
            subtitle="Nordlys Regnskap AS"
            onBack={() => {}}
            right={<IconButton icon="more" label="Flere valg for fakturaen" />}
          />
          <SectionLabel label="Detaljer" />
          <LabelValueRow label="Beløp" value="12 480,00 kr" />
          <LabelValueRow label="Forfall" value="14. januar 2027" />
        </div>
        <div className={styles.card}>
          <EmptyText text="Ingen treff." />
          <EmptyText text="Ingen treff." loading />
          <Middle><h2>Ingen samtale er valgt</h2>Velg en i listen.</Middle>
          <Row gap="sm">
            <IconTile icon="artifact" size={40} />
            <IconTile round icon="nuvra" size={40} />
            <IconTile round icon="archive" size={40} tone="muted" />
            <IconTile round icon="place" size={40} tone="brand" />
          </Row>
          <Row gap="sm"><StatTile value={42} label="Åpne" /><StatTile value="3 t" label="Svartid" /></Row>
        </div>
      </div>
    </Section>
  )
}

/**
 * Reads the colours from the theme around it, so with two panes side by side each shows the values
 * of its own scheme.
 */
function Colours() {
  const theme = useTheme()
  // `as const` keeps the names as literals, so that `theme[name]` is checked: a name the theme
  // does not have becomes a type error and not an empty swatch. The list is written by hand, so a
  // new colour shows up here only when it is added.
  const names = [
    'bg', 'panel', 'panel2', 'panelHover', 'line', 'txt', 'mut', 'mut2', 'faint', 'brand', 'accSoft', 'accText', 'ok',
    'bad', 'link', 'inverse', 'chatBg', 'inBubble', 'outBubble',
  ] as const
  return (
    <Section title="Farger">
      <div className={styles.swatches}>
        {names.map(name => (
          <Text key={name} as="div" size="meta" tone="muted">
            <div className={styles.swatch} style={{ background: theme[name] }} />
            {name}
          </Text>
        ))}
      </div>
    </Section>
  )
}

/**
 * Goes through the keys of the glyph table, so a new icon appears without any change here.
 * Object.keys is typed as returning plain strings, hence the cast back to the icon names. The
 * inline style undoes capitals and letter spacing, so that a name can be read exactly as it is
 * written in code.
 */
function Icons() {
  return (
    <Section title="Ikoner">
      <div className={styles.icons}>
        {(Object.keys(iconGlyphs) as IconName[]).map(name => (
          <div key={name} className={styles.icon}>
            <Icon name={name} size={24} />
            <Text size="label" tone="muted" style={{ textTransform: 'none', letterSpacing: 0 }}>{name}</Text>
          </div>
        ))}
      </div>
    </Section>
  )
}

/**
 * Pressing the button makes the next render throw inside the boundary, which then takes over the
 * place of the button.
 */
function Crash() {
  // Lives outside the boundary, so it survives the crash. `onError` sets it back to false; when
  // the boundary draws its children again, they are the button and not the throwing component.
  // Without that, trying again would crash again.
  const [broken, setBroken] = useState(false)
  return (
    <Section title="Krasj">
      <ErrorBoundary showDetails onError={() => setBroken(false)}>
        {broken ? <Broken /> : <PillButton label="Krasj denne delen" onPress={() => setBroken(true)} />}
      </ErrorBoundary>
    </Section>
  )
}

/**
 * Throws while rendering, because React's error boundaries do not catch errors thrown in event
 * handlers; throwing in `onPress` would not reach the boundary. The return type is needed: a
 * function declaration that only throws is inferred as returning void, which JSX does not accept
 * as a component.
 */
function Broken(): ReactNode {
  throw new Error('Et eksempel på en feil')
}
