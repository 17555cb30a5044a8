/*
 * Renders fields as a two-column list of names and values, with a badge wherever a text was
 * removed.
 */
import { Fragment } from 'react'
import { Badge } from '../../../kit/ui/badge.tsx'
import { LEFT_OUT, type ReviewField } from './fields.ts'

/** Shown in place of a text that is removed before sending. */
const Redacted = () => <Badge className="align-text-bottom">Redacted</Badge>

export function FieldList({ fields }: { fields: readonly ReviewField[] }) {
  if (!fields.length) return <p className="px-3 py-2 text-xs text-muted-foreground">Nothing else.</p>
  // A redacted value is split at its marks, with a badge between the pieces: `a`, mark, `b` gives
  // `a`, badge, `b`. Other values are split by a pattern that never matches, so a mark character
  // that was really in the text stays text.
  return (
    <dl className="grid grid-cols-[fit-content(45%)_minmax(0,1fr)] gap-x-3 gap-y-1 px-3 py-2 text-xs select-text">
      {fields.map(({ name, redacted, value }) => (
        <Fragment key={name}>
          <dt className="wrap-anywhere text-muted-foreground">{name}</dt>
          <dd className="font-mono wrap-anywhere whitespace-pre-wrap">
            {redacted && !value ? (
              <Redacted />
            ) : (
              value.split(redacted ? LEFT_OUT : /(?!)/).map((text, index) => (
                <Fragment key={index}>
                  {index > 0 && <Redacted />}
                  {text}
                </Fragment>
              ))
            )}
          </dd>
        </Fragment>
      ))}
    </dl>
  )
}
