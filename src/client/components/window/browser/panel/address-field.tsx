import { useEffect, useRef, useState, type ReactNode } from 'react'
import { flushSync } from 'react-dom'
import { isTypingTarget } from '../../../../lib/is-typing-target.ts'
import { shownAddress } from '../page-address.ts'

export type AddressFieldProps = {
  /** Where the page is; empty for one that is nowhere yet. */
  url: string
  /** Stands at the field's end. */
  children?: ReactNode
  /** Opens what was typed. False when nothing opens: the field keeps the keyboard then. */
  onOpenPage: (words: string) => boolean
}

/** Says where a page is, and takes where to go. */
export function AddressField({ children, onOpenPage, url }: AddressFieldProps) {
  const [draft, setDraft] = useState<string>()
  const field = useRef<HTMLInputElement>(null)
  const isBlank = url === ''
  useEffect(() => {
    // A new page waits for its address, unless the person writes elsewhere.
    if (isBlank && !isTypingTarget(document.activeElement)) field.current?.focus({ preventScroll: true })
  }, [isBlank])
  return (
    <form
      className="flex h-7 min-w-0 flex-1 items-center rounded-sm bg-secondary pr-0.5 has-focus-visible:outline-3 has-focus-visible:outline-ring/50"
      onSubmit={(event) => {
        event.preventDefault()
        if (onOpenPage(draft ?? url)) field.current?.blur()
      }}
    >
      <input
        aria-label="Address"
        autoComplete="off"
        className="h-full min-w-0 flex-1 truncate bg-transparent px-2.5 text-sm outline-none placeholder:text-muted-foreground"
        onBlur={() => setDraft(undefined)}
        onChange={(event) => setDraft(event.target.value)}
        onFocus={({ currentTarget }) => {
          // The whole address takes the place of its short form before it is selected.
          flushSync(() => setDraft(url))
          currentTarget.select()
        }}
        onKeyDown={(event) => {
          if (event.key !== 'Escape') return
          event.stopPropagation()
          if (draft === url) event.currentTarget.blur()
          else setDraft(url)
        }}
        placeholder="Search or enter an address"
        ref={field}
        spellCheck={false}
        value={draft ?? (isBlank ? '' : shownAddress(url))}
      />
      {children}
    </form>
  )
}
