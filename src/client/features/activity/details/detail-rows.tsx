/*
 * Lays out a request's record as titled lists of labels and values. `DetailGroup` provides the
 * `dl`, so `Detail` and `ErrorDetail` belong inside it.
 */
import type { ReactNode } from 'react'
import { cn } from '../../../kit/tools/cn.ts'
import { readableError } from '../../../common/errors/readable-error.ts'

/** A titled group of rows in a request's record. */
export const DetailGroup = ({ children, title }: { children: ReactNode; title: string }) => (
  <section className="border-t border-border px-3 pt-3 pb-2 first:border-t-0">
    <h3 className="pb-1 text-xs font-medium text-muted-foreground">{title}</h3>
    <dl className="text-[13px]/[18px]">{children}</dl>
  </section>
)

/**
 * The value's column may shrink below the width of its content, so a long id wraps and doesn't
 * push the row wider.
 */
export const Detail = ({ children, code = false, label }: { children: ReactNode; code?: boolean; label: string }) => (
  <div className="grid grid-cols-[5.25rem_minmax(0,1fr)] gap-2 py-1">
    <dt className="text-muted-foreground">{label}</dt>
    <dd className={cn('wrap-anywhere tabular-nums select-text', code && 'font-mono text-xs/[18px]')}>{children}</dd>
  </div>
)

export function ErrorDetail({ error }: { error: string }) {
  // The readable message comes first. `raw` follows below it with its line breaks kept, and is
  // left out when undefined.
  const { message, raw } = readableError(error)
  return (
    <Detail label="Error">
      <span className="block">{message}</span>
      {raw !== undefined && (
        <span className="mt-1 block font-mono text-xs wrap-anywhere whitespace-pre-wrap text-muted-foreground">{raw}</span>
      )}
    </Detail>
  )
}
