/*
 * Collects what a new group or channel needs and creates it with a single call. A template and a
 * plain kind exclude each other: choosing a template marks neither kind, and choosing a kind drops
 * the template. The members depend on the company and are emptied when one is pressed. After
 * creation the user is led to the new conversation and the dialog closes; while the call runs,
 * closing is refused.
 */
import { useState, type ReactNode } from 'react'
import { useStore } from 'zustand'
import { leadUnlessGone } from '../../chat-core/shell/leading.ts'
import type { ChannelTemplate } from '../../chat-core/shell/manifest.ts'
import { Column, DialogBody, ErrorLine, PrimaryPillButton, ScrollArea, Sheet, SheetItem, Text } from '../kit/index.ts'
import { useChat, useShell, useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import styles from './dialogs.module.css'
import { GroupFields } from './GroupFields.tsx'
import { MemberPicker } from './MemberPicker.tsx'

/** Makes a group or a channel, from nothing or after one of the company's templates. */
export function NewGroup({ onClose }: { onClose: () => void }) {
  const stores = useStores()
  const { conversationActions, manifests } = stores
  const companies = useChat(state => state.companies)
  const home = useChat(state => state.company)
  const shownCompany = useShell(state => state.companyFilter)
  const templates = useStore(manifests, state => state.manifest.templates)
  // Starts with the company being shown if it is one of mine, otherwise with the home company. The
  // filter can also hold something that is no company in the list, which is why it is looked up.
  // This is read once; later changes of the filter don't move the choice.
  const [chosen, setCompany] = useState(companies.some(({ slug }) => slug === shownCompany) ? shownCompany : home)
  // A new account may get its first company while this is open.
  const company = chosen || home
  const [kind, setKind] = useState<'group' | 'channel'>('group')
  const [template, setTemplate] = useState<ChannelTemplate | null>(null)
  const [title, setTitle] = useState('')
  const [topic, setTopic] = useState('')
  const [ownersOnly, setOwnersOnly] = useState(false)
  const [members, setMembers] = useState<string[]>([])
  const { busy, error, run } = useGuardedRun('Kunne ikke lagre. Prøv igjen.')
  // Ignored while saving, so that the dialog stays until the outcome is known.
  const close = () => !busy && onClose()
  // A plain group needs at least one other member. A channel, or anything made from a template,
  // may start with none.
  const isAlone = kind === 'group' && !template && members.length === 0

  function choose(next: ChannelTemplate) {
    // Pressing the chosen template again lets go of it. The kind and title it filled in remain.
    if (next === template) return setTemplate(null)
    setTemplate(next)
    // Keeps the kind in step with the template, with group for whatever isn't 'channel'.
    setKind(next.kind === 'channel' ? 'channel' : 'group')
    // Fills in the name only where nothing has been typed, so a title of the user's own survives
    // trying out several templates.
    if (!title) setTitle(next.name)
  }
  const create = () => run(async isCurrent => {
    // Taken before the await, so that it can compare with where the user was when they pressed the
    // button.
    const lead = leadUnlessGone(stores)
    // With a template its key stands in for kind and posting policy. Without one both are sent,
    // though a group has `undefined` for the policy: only a channel tells 'owners' from 'open'.
    const ref = await conversationActions.createGroup({
      company,
      title,
      members,
      ...(template
        ? { template: template.template_key }
        : { kind, topic, posting_policy: kind === 'channel' ? (ownersOnly ? 'owners' : 'open') : undefined }),
    })
    if (!isCurrent()) return
    void lead(ref, `«${title.trim()}» er opprettet.`)
    onClose()
  })

  return (
    <Sheet dialog size="wide" role="dialog" title="Ny gruppe eller kanal" onClose={close}>
      <DialogBody>
        <Choices label="Selskap">
          {companies.map(({ slug, name }) => (
            <SheetItem
              key={slug}
              label={name}
              chosen={slug === company}
              onPress={() => {
                // Picks from one company don't carry over to another. The picker is keyed by
                // `chosen`, so a change also clears its search text. When a first company arrives
                // by itself `chosen` stays as it was, and what is typed in the picker is kept.
                setCompany(slug)
                setMembers([])
              }}
            />
          ))}
        </Choices>
        <Choices label="Type" hideLabel>
          {(['group', 'channel'] as const).map(one => (
            <SheetItem
              key={one}
              label={one === 'group' ? 'Gruppe' : 'Kanal'}
              chosen={one === kind && !template}
              onPress={() => {
                setKind(one)
                setTemplate(null)
              }}
            />
          ))}
        </Choices>
        {templates.length > 0 && (
          <Column gap="sm" role="group" aria-label="Fra mal">
            <Text as="h3" weight="600">Fra mal</Text>
            {templates.map(one => (
              <SheetItem
                key={one.template_key}
                icon={one === template ? '✓' : one.appearance?.emoji || '○'}
                label={[one.name, one.description].filter(Boolean).join(' · ')}
                chosen={one === template}
                onPress={() => choose(one)}
              />
            ))}
          </Column>
        )}
        <GroupFields {...{ title, topic }} readOnly={busy} onTitle={setTitle} onTopic={setTopic} />
        {kind === 'channel' && !template && (
          <SheetItem label="Bare eiere kan skrive" chosen={ownersOnly} onPress={() => setOwnersOnly(!ownersOnly)} />
        )}
        <MemberPicker
          key={chosen}
          label="Velg deltakere"
          company={company}
          picked={members}
          onPick={setMembers}
          disabled={busy}
        />
        <ErrorLine text={error} />
        <PrimaryPillButton
          label={busy ? 'Lagrer…' : 'Opprett samtale'}
          aria-label={busy ? 'Lagrer' : undefined}
          disabled={busy || !company || !title.trim() || isAlone}
          onPress={create}
        />
        <SheetItem label="Lukk" onPress={close} />
      </DialogBody>
    </Sheet>
  )
}

/**
 * One row of choices that scrolls sideways. A hidden heading still names the group for screen
 * readers.
 */
function Choices({ label, hideLabel, children }: { label: string; hideLabel?: boolean; children: ReactNode }) {
  return (
    <Column gap="sm" role="group" aria-label={label}>
      {!hideLabel && <Text as="h3" weight="600">{label}</Text>}
      <ScrollArea horizontal className={styles.across}>{children}</ScrollArea>
    </Column>
  )
}
