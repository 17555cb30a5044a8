/*
 * Shows the diagnostics of a report in up to three sections: the app and the computer, recent
 * errors, and the log. Two of them come from files that are found by their path, and the errors
 * come from the item's events. A section without a file or events is left out. Long content is
 * inside a `Fold`, so the page starts short.
 */
import type { ReactNode } from 'react'
import type { ExceptionEvent } from '../../../../shared/problem-reports/exception-event.ts'
import { FEEDBACK_FILES } from '../../../../shared/problem-reports/feedback-files.ts'
import type { FeedbackItem } from '../../../../shared/problem-reports/reports.ts'
import { displayLocale } from '../../../kit/tools/display-locale.ts'
import { CLOCK_TIME } from '../../../kit/tools/format-time.ts'
import { aboutFields } from './about-fields.ts'
import { FieldList } from './field-list.tsx'
import { flatten, oneLine } from './fields.ts'
import { Fold } from './fold.tsx'

/** Information about the app, the computer, recent errors and the log, as it will be sent. */
export function DiagnosticsReview({ item: { events = [], files } }: { item: FeedbackItem }) {
  // Either file may be missing from the item. Their labels are only used as titles, so a changed
  // label doesn't hide a section.
  const about = files.find(({ path }) => path === FEEDBACK_FILES.about)
  const log = files.find(({ path }) => path === FEEDBACK_FILES.log)
  return (
    <div className="flex flex-col gap-4">
      {about && (
        <Section title={about.label ?? 'About'}>
          <FieldList fields={aboutFields(about.content)} />
        </Section>
      )}
      <ErrorsSection events={events} title="Recent errors" />
      {log && (
        <Section title={log.label ?? 'App log'}>
          <LogLine log={log.content} />
        </Section>
      )}
    </div>
  )
}

/**
 * The label makes the section a landmark that assistive technology can list under the same name as
 * its heading.
 */
const Section = ({ children, title }: { children: ReactNode; title: string }) => (
  <section aria-label={title}>
    <h3 className="px-2 pb-1 font-medium">{title}</h3>
    {children}
  </section>
)

/** Each error expands to everything that will be sent of it. */
export const ErrorsSection = ({ events, title }: { events: readonly ExceptionEvent[]; title: string }) =>
  events.length > 0 && (
    <Section title={title}>
      {events.map((event) => (
        <ErrorLine event={event} key={event.id} />
      ))}
    </Section>
  )

function ErrorLine({ event }: { event: ExceptionEvent }) {
  // The last exception stands for the whole event, and expanding the line shows the others. An
  // event without exceptions gives undefined here, and the line then shows its area.
  const thrown = event.exceptions.at(-1)
  return (
    <Fold
      head={
        <>
          <time className="w-16 shrink-0 text-xs text-muted-foreground tabular-nums">{CLOCK_TIME.format(event.lastAt)}</time>
          <span className="truncate">{thrown ? oneLine(`${thrown.type}: ${thrown.value}`) : event.area}</span>
        </>
      }
    >
      <FieldList fields={flatten(event)} />
    </Fold>
  )
}

/**
 * The text below the line is the log exactly as it will be sent, with its blank lines. `tabIndex`
 * lets the person scroll it with the keyboard.
 */
function LogLine({ log }: { log: string }) {
  // Blank lines aren't counted: `a\n\nb\n` gives 2, not 4.
  const lines = log.split('\n').filter((line) => line.trim()).length
  return (
    <Fold head={`The last ${lines.toLocaleString(displayLocale)} lines`}>
      <pre
        aria-label="Log"
        className="mx-2 max-h-80 overflow-auto rounded-md bg-muted p-3 font-mono text-xs wrap-anywhere whitespace-pre-wrap select-text"
        role="region"
        tabIndex={0}
      >
        {log}
      </pre>
    </Fold>
  )
}
