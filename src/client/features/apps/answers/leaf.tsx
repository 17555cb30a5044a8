/*
 * Renders one value according to its type: a date, a link, folded text, a row of chips or a plain
 * word. Leaf tests the cases in order and calls itself for the entries of a list. LinkValue and
 * LongText take over the strings that need a button.
 */
import { useState } from 'react'
import { formatTimestamp } from '../../../kit/tools/format-time.ts'
import { openExternalLink } from '../../../common/files/open/open-outside.ts'
import { useWindow } from '../../../common/tabs/context.ts'
import { isLink } from './answer-text.ts'

const SHORT_TEXT = 160
/** Timestamps are in seconds or in milliseconds. For any recent date, the size of the number shows which. */
const INSTANTS = { from: 1e9, millisecondsFrom: 1e11, to: 1e14 }

/** A value that is shown in one line and can't be opened. */
export function Leaf({ name, value }: { name?: string; value: unknown }) {
  // Both the name and the size must fit, so a small number such as 52 under "lat" stays a number.
  // List entries are passed without a name and are never read as dates.
  if (typeof value === 'number' && name && /(?:at|date|time|timestamp)$/i.test(name) && value > INSTANTS.from && value < INSTANTS.to) {
    // 1700000000 is below 1e11 and is multiplied by 1000, while 1700000000000 is used as it is.
    // The tooltip keeps the raw number.
    return <span title={String(value)}>{formatTimestamp(value > INSTANTS.millisecondsFrom ? value : value * 1000)}</span>
  }
  if (typeof value === 'string') {
    // Links are tested before length, so a long address still becomes a button.
    if (isLink(value)) return <LinkValue url={value} />
    if (value.length > SHORT_TEXT || value.includes('\n')) return <LongText text={value} />
    return <span className="wrap-anywhere">{value}</span>
  }
  if (Array.isArray(value) && value.length) {
    return (
      <span className="flex min-w-0 flex-wrap gap-x-2 gap-y-1">
        {value.map((entry: unknown, index) => (
          <span className="max-w-full min-w-0 rounded-xs bg-muted px-1.5" key={index}>
            <Leaf value={entry} />
          </span>
        ))}
      </span>
    )
  }
  if (value === null || value === undefined) return <Quiet>null</Quiet>
  // Empty lists get here too, because the list case above requires a length.
  if (typeof value === 'object') return <Quiet>none</Quiet>
  // Stringifying matters for booleans, which React would otherwise render as nothing.
  return <span className="tabular-nums">{JSON.stringify(value)}</span>
}

const Quiet = ({ children }: { children: string }) => <span className="text-muted-foreground">{children}</span>

function LinkValue({ url }: { url: string }) {
  const { openPage } = useWindow()
  return (
    <button
      className="block max-w-full truncate text-left text-brand-ink underline decoration-brand-ink/40 underline-offset-2 hover:decoration-current"
      onClick={() => (/^https?:\/\//i.test(url) ? openPage(url, { newTab: true }) : openExternalLink(url, { addReferral: false }))}
      title={url}
      type="button"
    >
      {url.replace(/^https?:\/\/(?:www\.)?/i, '').replace(/\/$/, '')}
    </button>
  )
}

const FOLDS_FROM = { length: 400, lines: 6 }

function LongText({ text }: { text: string }) {
  const [isOpen, setOpen] = useState(false)
  // Passing either limit is enough: 401 characters on one line, or seven short lines.
  const folds = text.length > FOLDS_FROM.length || text.split('\n').length > FOLDS_FROM.lines
  return (
    <div className="min-w-0">
      <p className={isOpen ? 'wrap-anywhere whitespace-pre-wrap' : 'line-clamp-4 wrap-anywhere whitespace-pre-wrap'}>{text}</p>
      {folds && (
        <button
          aria-expanded={isOpen}
          className="mt-0.5 rounded-xs text-xs text-muted-foreground hover:text-foreground"
          onClick={() => setOpen(!isOpen)}
          type="button"
        >
          {isOpen ? 'Show less' : 'Show all'}
        </button>
      )}
    </div>
  )
}
