import { useEffect, useRef, useState } from 'react'

type BookmarkNameFieldProps = { name: string; onCancel: () => void; onCommit: (name: string) => void }

/** A bookmark's name while the person types a new one. */
export function BookmarkNameField({ name, onCancel, onCommit }: BookmarkNameFieldProps) {
  const [value, setValue] = useState(name)
  const field = useRef<HTMLInputElement>(null)
  /** A field that goes away loses the keyboard, which would commit it once more. */
  const isDone = useRef(false)
  const finish = (end: () => void) => {
    if (isDone.current) return
    isDone.current = true
    end()
  }
  useEffect(() => field.current?.select(), [])
  return (
    <input
      aria-label="Bookmark name"
      // The person has just asked for it.
      autoFocus
      className="h-6 w-full min-w-0 rounded-sm bg-field px-1 text-center text-xs inset-ring inset-ring-input outline-none"
      onBlur={() => finish(() => onCommit(value))}
      onChange={({ target }) => setValue(target.value)}
      onKeyDown={(event) => {
        if (event.nativeEvent.isComposing || (event.key !== 'Enter' && event.key !== 'Escape')) return
        event.preventDefault()
        event.stopPropagation()
        finish(() => (event.key === 'Enter' ? onCommit(value) : onCancel()))
      }}
      ref={field}
      spellCheck={false}
      value={value}
    />
  )
}
