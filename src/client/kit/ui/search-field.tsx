import { Search, X } from 'lucide-react'
import { useId, useState, type KeyboardEvent, type RefObject } from 'react'
import { cn } from '../tools/cn.ts'
import { floatingPanel } from './primitive.tsx'

/** A filter for a list, besides the typed words. */
export type SearchToken = { id: string; label: string }

type SearchFieldProps = {
  field?: RefObject<HTMLInputElement | null>
  /** Says what is searched, as in "Search chats". */
  label: string
  /** Set if Escape should leave a field without text at once, even if tokens are selected or suggested. */
  leavesAtOnce?: boolean
  /** Moves the focus to the results. Returns false if there are none. */
  onDown?: () => boolean
  onLeave: () => void
  onSearch: (search: string) => void
  onTokens: (tokens: readonly SearchToken[]) => void
  /** Says which texts the search looks at. By default the label. */
  placeholder?: string
  search: string
  /** The tokens that can still be selected. */
  suggestions: readonly SearchToken[]
  /** Set if the suggestions depend on the typed words, and so appear while typing. */
  suggestsAsTyped?: boolean
  tokens: readonly SearchToken[]
}

/** A search field for a list. Selected tokens appear before the text. */
export function SearchField({
  field,
  label,
  leavesAtOnce = false,
  onDown,
  onLeave,
  onSearch,
  onTokens,
  placeholder = label,
  search,
  suggestions,
  suggestsAsTyped = false,
  tokens,
}: SearchFieldProps) {
  const listId = useId()
  const [isOffering, setOffering] = useState(false)
  const [lit, setLit] = useState<number>()
  const close = () => {
    setOffering(false)
    setLit(undefined)
  }
  const pick = (token: SearchToken) => {
    onTokens([...tokens, token])
    close()
  }
  const isOpen = isOffering && suggestions.length > 0

  /** Returns whether the field has handled the key. */
  const take = ({ currentTarget, key }: KeyboardEvent<HTMLInputElement>): boolean => {
    const last = suggestions.length - 1
    if (key === 'ArrowDown' && !isOpen) {
      if (search) return onDown?.() ?? false
      if (!suggestions.length) return false
      setOffering(true)
    } else if (key === 'ArrowDown') setLit(lit === undefined || lit === last ? 0 : lit + 1)
    else if (key === 'ArrowUp' && isOpen) setLit(lit === undefined || lit === 0 ? last : lit - 1)
    else if (key === 'Enter' && isOpen && lit !== undefined) pick(suggestions[lit])
    else if (key === 'Backspace' && !search && tokens.length) onTokens(tokens.slice(0, -1))
    else if (key === 'Escape') {
      if (isOpen && !leavesAtOnce) close()
      else if (search) {
        close()
        onSearch('')
      } else if (tokens.length && !leavesAtOnce) onTokens([])
      else {
        currentTarget.blur()
        onLeave()
      }
    } else return false
    return true
  }

  return (
    <div className="relative flex h-7 min-w-0 flex-1 items-center gap-1 rounded-sm bg-field pl-2 inset-ring inset-ring-input has-[input:focus-visible]:outline-3 has-[input:focus-visible]:outline-ring/50">
      <Search className="shrink-0 text-muted-foreground" size={14} />
      {tokens.map((token) => (
        <button
          aria-label={`Remove ${token.label}`}
          className="flex h-5 shrink-0 items-center gap-1 rounded-xs bg-brand-soft px-1.5 text-xs text-foreground"
          key={token.id}
          onClick={() => onTokens(tokens.filter(({ id }) => id !== token.id))}
          type="button"
        >
          {token.label}
          <X size={12} />
        </button>
      ))}
      <input
        aria-activedescendant={isOpen && lit !== undefined ? `${listId}-${lit}` : undefined}
        aria-controls={isOpen ? listId : undefined}
        aria-expanded={isOpen}
        aria-label={label}
        className="h-full w-0 min-w-0 flex-1 bg-transparent text-sm outline-none placeholder:text-muted-foreground"
        onBlur={close}
        onChange={({ target }) => {
          setOffering(suggestsAsTyped && target.value.trim() !== '')
          setLit(undefined)
          onSearch(target.value)
        }}
        onKeyDown={(event) => {
          if (event.nativeEvent.isComposing) return
          // Escape must not close anything else in the window.
          if (event.key === 'Escape') event.stopPropagation()
          if (take(event)) event.preventDefault()
        }}
        placeholder={tokens.length ? undefined : placeholder}
        ref={field}
        role="combobox"
        spellCheck={false}
        value={search}
      />
      <button
        aria-label="Close search"
        className="grid size-7 shrink-0 place-items-center rounded-sm text-muted-foreground hover:text-foreground"
        onClick={onLeave}
        type="button"
      >
        <X size={14} />
      </button>
      {isOpen && (
        <div className={floatingPanel('absolute top-full left-0 z-60 mt-1 w-full p-1 text-sm')} id={listId} role="listbox">
          {suggestions.map((token, index) => (
            <div
              aria-selected={index === lit}
              className={cn('flex min-h-7 items-center rounded-sm px-2', index === lit && 'bg-accent')}
              id={`${listId}-${index}`}
              key={token.id}
              onMouseDown={(event) => {
                event.preventDefault()
                pick(token)
              }}
              onMouseEnter={() => setLit(index)}
              role="option"
            >
              {token.label}
            </div>
          ))}
        </div>
      )}
    </div>
  )
}
