/*
 * Draws recorded errors as a list of buttons, with one error's exceptions, facts, data and
 * breadcrumbs beside it. The panel keeps the fingerprint of the clicked row and looks the event up
 * again on each render, so the row's highlight and the details both follow the current `events`.
 * The helpers at the end turn frames, stacks and data fields into text, for the screen and for the
 * clipboard.
 */
import { useState } from 'react'
import type { EventFrame, ExceptionEvent } from '../../../shared/problem-reports/exception-event.ts'
import { cn } from '../../kit/tools/cn.ts'
import { displayLocale } from '../../kit/tools/display-locale.ts'
import { Button } from '../../kit/ui/button.tsx'
import { CopyLabelButton, FrameRow, Pairs, Section, StripHeading } from '../../kit/ui/cells.tsx'

/**
 * Time alone, for the narrow rows and the breadcrumbs. The details use `MOMENT`, which adds the
 * date.
 */
const SECONDS = new Intl.DateTimeFormat(displayLocale, { timeStyle: 'medium' })
const MOMENT = new Intl.DateTimeFormat(displayLocale, { dateStyle: 'medium', timeStyle: 'medium' })

type ErrorsPanelProps = {
  /** Latest first. */
  events: readonly ExceptionEvent[]
  label: string
  onViewLog?: () => void
}

/** The list of recorded errors, with the details of one of them beside it. */
export function ErrorsPanel({ events, label, onViewLog }: ErrorsPanelProps) {
  // A fingerprint rather than the event itself, so the choice survives when `events` arrives with
  // new objects or in another order.
  const [picked, pick] = useState<string>()
  // Until a row is picked, or once the picked one is gone, this is the latest event: with [B, A]
  // it is B, and when C arrives in front it becomes C. A picked A stays shown. An empty list gives
  // undefined, which leaves the details out.
  const shown = events.find(({ fingerprint }) => fingerprint === picked) ?? events[0]
  return (
    <>
      <StripHeading
        end={
          onViewLog && (
            <Button onClick={onViewLog} size="xs" type="button" variant="ghost">
              View log
            </Button>
          )
        }
        title={label}
      />
      <div className="flex min-h-0 flex-1">
        <div className="w-60 shrink-0 overflow-y-auto border-r border-border p-1 select-none">
          {events.map((event) => (
            <EventRow event={event} isShown={event === shown} key={event.fingerprint} onPick={() => pick(event.fingerprint)} />
          ))}
        </div>
        {shown && <EventDetails event={shown} key={shown.fingerprint} />}
      </div>
    </>
  )
}

/** The error that was caught. Its causes come before it in the list. */
const capturedOf = ({ exceptions }: ExceptionEvent) => exceptions.at(-1)

function EventRow({ event, isShown, onPick }: { event: ExceptionEvent; isShown: boolean; onPick: () => void }) {
  // Undefined if the event has no exceptions, hence the optional chaining below. An empty message
  // falls back to the error's type.
  const error = capturedOf(event)
  return (
    <button
      aria-pressed={isShown}
      className={cn('grid w-full gap-0.5 rounded-sm px-2 py-1.5 text-left', isShown ? 'bg-accent' : 'hover:bg-accent/60')}
      onClick={onPick}
      type="button"
    >
      <span className="truncate font-medium">{error?.value || error?.type}</span>
      <span className="flex gap-2 text-muted-foreground">
        <span className="min-w-0 flex-1 truncate">{event.area}</span>
        {event.count > 1 && <span className="tabular-nums">{event.count}×</span>}
        <span>{SECONDS.format(event.lastAt)}</span>
      </span>
    </button>
  )
}

function EventDetails({ event }: { event: ExceptionEvent }) {
  // The component stack is text of many lines, so it gets a section of its own instead of a place
  // among the facts.
  const { componentStack, ...context } = event.context
  // The order here is the order of the pairs. A context field named like one of the facts above it
  // replaces that fact's value, but `fingerprint` comes after the spread and can't be replaced.
  const facts = {
    area: event.area,
    process: event.process,
    caught: `${event.mechanism}, ${event.handled ? 'handled' : 'unhandled'}`,
    first: MOMENT.format(event.firstAt),
    last: MOMENT.format(event.lastAt),
    ...context,
    fingerprint: event.fingerprint,
  }
  // Exceptions and frames are both shown in reverse, so the caught error comes first and its
  // causes follow. `toReversed` copies, which leaves the event's own arrays as they were.
  // Recursion can repeat a frame, so its key includes its position.
  return (
    <div className="flex min-w-0 flex-1 flex-col gap-4 overflow-y-auto p-3">
      <div className="flex gap-1">
        <CopyLabelButton label="Copy stack" onCopy={() => navigator.clipboard.writeText(stackText(event))} variant="outline" />
        <CopyLabelButton label="Copy all" onCopy={() => navigator.clipboard.writeText(JSON.stringify(event, null, 2))} variant="ghost" />
      </div>
      {event.exceptions.toReversed().map(({ data, frames, mechanism, type, value }) => (
        <Section key={mechanism.exceptionId} label={mechanism.source ?? 'error'}>
          <p className="font-medium wrap-anywhere whitespace-pre-wrap">
            {type}: {value}
          </p>
          {frames.toReversed().map((frame, place) => (
            <FrameRow dim={!frame.inApp} file={placeOf(frame)} key={`${place} ${placeOf(frame)}`} name={frame.function} />
          ))}
          {data && <Pairs pairs={written(data)} />}
        </Section>
      ))}
      <Section label="facts">
        <Pairs pairs={facts} />
      </Section>
      {event.data && (
        <Section label="data">
          <Pairs pairs={written(event.data)} />
        </Section>
      )}
      {componentStack && (
        <Section label="component stack">
          <p className="whitespace-pre-wrap">{componentStack.trim()}</p>
        </Section>
      )}
      {event.breadcrumbs.length > 0 && (
        <Section label="before it">
          {event.breadcrumbs.map(({ category, message, timestamp }, place) => (
            <div className="flex gap-2" key={`${place} ${timestamp}`} title={message}>
              <span className="shrink-0 text-muted-foreground">{SECONDS.format(timestamp)}</span>
              <span className="truncate">
                {category} {message}
              </span>
            </div>
          ))}
        </Section>
      )}
    </div>
  )
}

const placeOf = ({ filename, lineno }: EventFrame) => [filename.replace('app:///', ''), lineno].filter(Boolean).join(':')
/**
 * Same order as on the screen, with a blank line between exceptions. One without a raw stack still
 * gives its type and message.
 */
const stackText = ({ exceptions }: ExceptionEvent) =>
  exceptions
    .toReversed()
    .map(({ rawStack, type, value }) => rawStack || `${type}: ${value}`)
    .join('\n\n')
/**
 * Strings stay as they are, so they get no quotes: { path: '/a', tries: 3, ids: [1] } becomes
 * '/a', '3' and '[1]'.
 */
const written = (fields: Readonly<Record<string, unknown>>) =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, typeof value === 'string' ? value : JSON.stringify(value)]))
