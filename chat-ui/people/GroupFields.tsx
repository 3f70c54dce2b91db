import { TextArea, TextField } from '../kit/index.ts'

/** What a group is called and what it is about. */
export function GroupFields({ title, topic, onTitle, onTopic }: {
  title: string
  topic: string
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
        value={title}
        onChange={onTitle}
      />
      <TextArea
        label="Emne"
        aria-label="Emne for samtalen"
        placeholder="Én setning om hva som hører hjemme her"
        maxLength={300}
        value={topic}
        onChange={onTopic}
      />
    </>
  )
}
