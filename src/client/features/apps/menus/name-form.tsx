/*
 * Draws the content of a naming dialog and hands the trimmed name to `onSave` when the form is
 * submitted. The text lives in local state that starts from `initial`, so the caller learns
 * nothing of the edits before a submit.
 */
import { useState } from 'react'
import { Button } from '../../../kit/ui/button.tsx'
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../kit/ui/dialog.tsx'
import { Input } from '../../../kit/ui/input.tsx'

type NameFormProps = {
  title: string
  description: string
  /** The label of the field. */
  label: string
  placeholder?: string
  initial: string
  /** Whether an empty name is rejected. */
  isRequired?: boolean
  onSave: (name: string) => void
  onCancel: () => void
}

/**
 * Limits what can be typed or pasted. An `initial` that is already longer is still shown in full.
 */
const MOST_LETTERS = 120

/** The content of a dialog that asks for a name. */
export function NameForm({ description, initial, isRequired, label, onCancel, onSave, placeholder, title }: NameFormProps) {
  const [name, setName] = useState(initial)
  // Trimming makes a name of spaces count as missing. Without `isRequired`, an empty name can be
  // saved.
  const isMissing = isRequired && !name.trim()
  return (
    <form
      className="grid gap-5"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and reload the page.
        event.preventDefault()
        if (!isMissing) onSave(name.trim())
      }}
    >
      <DialogHeader>
        <DialogTitle>{title}</DialogTitle>
        <DialogDescription>{description}</DialogDescription>
      </DialogHeader>
      <Input
        aria-label={label}
        autoFocus
        maxLength={MOST_LETTERS}
        onChange={({ target }) => setName(target.value)}
        onFocus={({ target }) => target.select()}
        placeholder={placeholder}
        value={name}
      />
      <DialogFooter>
        <Button onClick={onCancel} type="button" variant="outline">
          Cancel
        </Button>
        <Button disabled={isMissing} variant="brand">
          Save
        </Button>
      </DialogFooter>
    </form>
  )
}
