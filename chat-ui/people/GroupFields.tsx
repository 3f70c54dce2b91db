import { TextArea, TextField } from '../kit/index.ts'

/** What a group is called and what it is about. */
export function GroupFields({ title, topic, readOnly, onTitle, onTopic }: {
  title: string
  topic: string
  /** While they are being saved: what is written then would go with the dialog. */
  readOnly: boolean
  onTitle: (title: string) => void
  onTopic: (topic: string) => void
}) {
  return (
    <>
      <TextField
        label="Navn"
        aria-label="Navn på samtalen"
        placeholder="Hva handler samtalen om?"
        maxLength={160}
        readOnly={readOnly}
        value={title}
        onChange={onTitle}
      />
      <TextArea
        label="Emne"
        aria-label="Emne for samtalen"
        placeholder="Én setning om hva som hører hjemme her"
        maxLength={300}
        readOnly={readOnly}
        value={topic}
        onChange={onTopic}
      />
    </>
  )
}
