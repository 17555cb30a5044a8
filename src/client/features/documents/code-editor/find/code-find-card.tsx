import { findNext, findPrevious, replaceAll, replaceNext, SearchQuery, setSearchQuery } from '@codemirror/search'
import type { EditorView } from '@codemirror/view'
import { CaseSensitive, Regex, Replace, ReplaceAll, WholeWord } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { IconButton } from '../../../../kit/ui/icon-button.tsx'
import { FindRow } from '../../../../kit/find/find-row.tsx'
import { selectMatchFrom, type CodeFind } from './code-find.ts'

type CodeFindCardProps = {
  /** Counts how often the search was opened. Each time, the field takes the focus. */
  asked: number
  find: CodeFind
  onClose: () => void
  view: EditorView
}

type Fields = Partial<Pick<SearchQuery, 'caseSensitive' | 'regexp' | 'replace' | 'search' | 'wholeWord'>>

const OPTIONS = [
  { field: 'caseSensitive', icon: CaseSensitive, name: 'Match case' },
  { field: 'wholeWord', icon: WholeWord, name: 'Whole words' },
  { field: 'regexp', icon: Regex, name: 'Regular expression' },
] as const

/** Searches the whole file, and replaces matches if the file can be written. */
export function CodeFindCard({ asked, find, onClose, view }: CodeFindCardProps) {
  const field = useRef<HTMLInputElement>(null)
  const { matches, query, readOnly } = find
  useLayoutEffect(() => {
    field.current?.focus()
    field.current?.select()
  }, [asked])

  const change = (fields: Fields) => {
    const { caseSensitive, regexp, replace, search, wholeWord } = query
    const next = new SearchQuery({ caseSensitive, literal: true, regexp, replace, search, wholeWord, ...fields })
    view.dispatch({ effects: setSearchQuery.of(next) })
    // Search from where the selection starts, so that a longer query stays at the same match.
    if (fields.replace === undefined) selectMatchFrom(view, view.state.selection.main.from)
  }
  const replaceEach = () => {
    replaceAll(view)
    // The focused button is disabled now, so the focus would be lost.
    field.current?.focus()
  }
  return (
    <div
      className="w-80 max-w-full rounded-xl bg-popover shadow-float-sm"
      onKeyDown={({ key }) => {
        if (key === 'Escape') onClose()
      }}
    >
      <FindRow
        className="w-full bg-transparent shadow-none"
        found={foundIn(find)}
        hasMatches={matches > 0}
        label="Find in this file"
        onClose={onClose}
        onStep={(isForward) => (isForward ? findNext : findPrevious)(view)}
        onWords={(search) => change({ search })}
        ref={field}
        words={query.search}
      />
      <div className="flex h-9 items-center gap-0.5 border-t border-border pr-1.5 pl-3">
        {readOnly ? (
          <span className="grow" />
        ) : (
          <input
            aria-label="Replace with"
            className="min-w-0 grow bg-transparent text-sm outline-none placeholder:text-muted-foreground"
            onChange={({ currentTarget }) => change({ replace: currentTarget.value })}
            onKeyDown={(event) => {
              if (event.key === 'Enter' && !event.nativeEvent.isComposing) replaceNext(view)
            }}
            placeholder="Replace"
            spellCheck={false}
            value={query.replace}
          />
        )}
        {OPTIONS.map(({ field: option, icon, name }) => (
          <IconButton
            aria-pressed={query[option]}
            className="size-6 p-0 aria-pressed:bg-accent aria-pressed:text-foreground"
            icon={icon}
            key={option}
            onClick={() => change({ [option]: !query[option] })}
            tooltip={name}
          />
        ))}
        {!readOnly && (
          <>
            <IconButton disabled={!matches} icon={Replace} onClick={() => replaceNext(view)} tooltip="Replace" />
            <IconButton disabled={!matches} icon={ReplaceAll} onClick={replaceEach} tooltip="Replace all" />
          </>
        )}
      </div>
    </div>
  )
}

function foundIn({ active, matches, query }: CodeFind): string {
  if (!query.search) return ''
  if (!matches) return 'No matches'
  return active ? `${active} of ${matches}` : `${matches} found`
}
