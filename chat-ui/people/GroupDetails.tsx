import { useState } from 'react'
import type { Conversation, ConversationRef, Participant } from '../../chat-core/api/types.ts'
import { findRow } from '../../chat-core/chat/rows.ts'
import type { OverlayProps } from '../../chat-core/shell/shell.ts'
import { guestNoticeText, isGuest } from '../../chat-core/text/guests.ts'
import { changedFields } from '../../chat-core/values.ts'
import { GrowthSettings } from '../automations/GrowthSettings.tsx'
import { MorningBriefSettings } from '../automations/MorningBriefSettings.tsx'
import { NoticeChannelSettings } from '../automations/NoticeChannelSettings.tsx'
import {
  Column, DialogBody, ErrorLine, PillButton, Pressable, PrimaryPillButton, Sheet, SheetItem, Text,
} from '../kit/index.ts'
import { useChat, useStores } from '../stores.tsx'
import { useGuardedRun } from '../useGuardedRun.ts'
import { Avatar } from './Avatar.tsx'
import styles from './dialogs.module.css'
import { GroupFields } from './GroupFields.tsx'
import { InviteLink } from './InviteLink.tsx'
import { MemberPicker } from './MemberPicker.tsx'
import { MoveConversation } from './MoveConversation.tsx'
import { NewGroup } from './NewGroup.tsx'

export function GroupDialog({ conversation, onClose }: OverlayProps<'group'>) {
  return conversation ? <Opened conversation={conversation} onClose={onClose} /> : <NewGroup onClose={onClose} />
}

/** The row goes from the list while the group is being left or moved, and the dialog stays until that is done. */
function Opened({ conversation: ref, onClose }: { conversation: ConversationRef; onClose: () => void }) {
  const listed = useChat(state => findRow(state.conversations, ref))
  const [last, setLast] = useState(listed)
  if (listed && listed !== last) setLast(listed)
  return last && <GroupDetails conversation={last} onClose={onClose} />
}

/** What a group or a channel is about and who is in it, for its owners to change. */
function GroupDetails({ conversation, onClose }: { conversation: Conversation; onClose: () => void }) {
  const { conversationActions } = useStores()
  const me = useChat(state => state.me)
  const { company_slug, conversation_id: ref, kind, posting_policy } = conversation
  const current = { title: conversation.title ?? '', topic: conversation.topic ?? '', posting_policy: posting_policy ?? 'open' }
  // Another owner may change the rest meanwhile, and the list may have been an old one.
  const [written, setWritten] = useState<Partial<typeof current>>({})
  const { title, topic, posting_policy: policy } = { ...current, ...written }
  const changes = changedFields(current, { title: title.trim(), topic: topic.trim(), posting_policy: policy })
  const change = (more: typeof written) => setWritten({ ...written, ...more })
  const [picked, setPicked] = useState<string[]>([])
  const [isLeaving, setIsLeaving] = useState(false)
  const [isMoving, setIsMoving] = useState(false)
  const guarded = useGuardedRun('Kunne ikke lagre. Prøv igjen.')
  const busy = guarded.busy || isMoving

  const participants = (conversation.participants ?? []).filter(member => !member.left_at)
  const myRole = participants.find(member => member.member_email === me)?.role
  const isOwner = myRole === 'owner'
  const amGuest = isGuest(conversation) || myRole === 'guest'
  const isChannel = kind === 'channel'
  const hasChanged = Object.keys(changes).length > 0
  const canSave = picked.length > 0 || (isOwner && hasChanged && title.trim() !== '')

  const close = () => !busy && onClose()
  const save = () => guarded.run(async isCurrent => {
    if (isOwner && hasChanged) await conversationActions.updateConversation(ref, changes)
    if (picked.length > 0 && isCurrent()) await conversationActions.addMembers(ref, picked)
    if (isCurrent()) onClose()
  })
  function leave() {
    if (!isLeaving) return setIsLeaving(true)
    void guarded.run(async isCurrent => {
      await conversationActions.leaveConversation(ref)
      if (isCurrent()) onClose()
    })
  }

  return (
    <Sheet dialog size="wide" role="dialog" title={isChannel ? 'Kanaldetaljer' : 'Gruppedetaljer'} onClose={close}>
      <DialogBody>
        {conversation.company_name && <Text as="p" tone="muted">{conversation.company_name}</Text>}
        <MoveConversation conversation={conversation} disabled={guarded.busy} onBusy={setIsMoving} onMoved={onClose} />
        {isOwner ? (
          <GroupFields
            {...{ title, topic }}
            readOnly={busy}
            onTitle={text => change({ title: text })}
            onTopic={text => change({ topic: text })}
          />
        ) : (
          <>
            <Fact label="Navn" value={current.title} empty="—" />
            <Fact label="Emne" value={current.topic} empty="Ingen emne satt" />
            <Text as="p" size="secondary" tone="muted">
              {amGuest ? guestNoticeText : 'Bare eiere kan endre navn og emne.'}
            </Text>
          </>
        )}
        {isChannel && isOwner && (
          <SheetItem
            label="Bare eiere kan skrive"
            chosen={policy === 'owners'}
            onPress={() => change({ posting_policy: policy === 'owners' ? 'open' : 'owners' })}
          />
        )}
        <Column gap="sm">
          <Text as="h3" weight="600">Deltakere · {participants.length}</Text>
          <div className={styles.members}>
            {participants.map(member => (
              <MemberRow
                key={member.member_email}
                member={member}
                isMe={member.member_email === me}
                disabled={busy}
                onRemove={isOwner && member.member_email !== me && member.role !== 'owner'
                  ? () => void guarded.run(() => conversationActions.removeMember(ref, member.member_email))
                  : undefined}
              />
            ))}
          </div>
        </Column>
        {!amGuest && (
          <MemberPicker
            label="Legg til deltakere"
            company={company_slug ?? ''}
            exclude={participants.map(member => member.member_email)}
            picked={picked}
            onPick={setPicked}
            disabled={busy}
          />
        )}
        <ErrorLine text={guarded.error} />
        {!amGuest && (
          <PrimaryPillButton
            label={guarded.busy ? 'Lagrer…' : 'Lagre endringer'}
            aria-label={guarded.busy ? 'Lagrer' : undefined}
            disabled={busy || !canSave}
            onPress={save}
          />
        )}
        {isOwner && !amGuest && <InviteLink conversation={ref} />}
        <NoticeChannelSettings conversation={ref} />
        <MorningBriefSettings conversation={ref} />
        <GrowthSettings conversation={ref} />
        <SheetItem
          icon="↗"
          danger
          label={isLeaving ? 'Bekreft: forlat gruppen' : 'Forlat gruppen'}
          hint={isLeaving ? 'Du fjernes fra samtalen og går tilbake til listen' : 'Spør én gang til før du forlater'}
          disabled={busy}
          onPress={leave}
        />
        <SheetItem label="Lukk" onPress={close} />
      </DialogBody>
    </Sheet>
  )
}

function Fact({ label, value, empty }: { label: string; value: string; empty: string }) {
  return (
    <div role="group" aria-label={`${label}: ${value || 'ikke satt'}`}>
      <Text as="h3" size="secondary" weight="500">{label}</Text>
      <Text as="p">{value || empty}</Text>
    </div>
  )
}

function MemberRow({ member, isMe, disabled, onRemove }: {
  member: Participant
  isMe: boolean
  disabled: boolean
  onRemove?: () => void
}) {
  const { shell } = useStores()
  const { avatar_url, display_name, member_email: email, online, role } = member
  const name = display_name || email
  const marks = [role === 'owner' && 'Eier', role === 'guest' && 'Gjest', isMe && 'Deg'].filter(Boolean)
  return (
    <div className={styles.member}>
      <Pressable
        className={styles.who}
        aria-label={`${name} — profil`}
        onPress={() => shell.getState().show({ kind: 'contactCard', email })}
      >
        <Avatar email={email} name={name} url={avatar_url} size={32} online={online} />
        <Text lines={1}>{[name, ...marks].join(' · ')}</Text>
      </Pressable>
      {onRemove && (
        <PillButton
          label="Fjern"
          accessibilityLabel={`Fjern ${name} fra samtalen`}
          small
          disabled={disabled}
          onPress={onRemove}
        />
      )}
    </div>
  )
}
