import type { ExceptionEvent } from '../../../../src/shared/problem-reports/exception-event.ts'
import type { ReportRedactor } from './report-redactor.ts'
import type { Fields } from './structural.ts'

/** Removes from an event what no report may contain. Its fingerprint, ids and times reveal nothing. */
export function redactEvent({ deep, log, text }: Pick<ReportRedactor, 'deep' | 'log' | 'text'>, event: ExceptionEvent): ExceptionEvent {
  const fields = (value: Fields) => deep(value) as Fields
  const data = ({ data: value }: { data?: Fields }) => (value ? { data: fields(value) } : {})
  return {
    ...event,
    area: text(event.area),
    breadcrumbs: event.breadcrumbs.map((crumb) => ({
      ...crumb,
      category: text(crumb.category),
      message: log(crumb.message),
      ...data(crumb),
    })),
    context: Object.fromEntries(Object.entries(event.context).map(([key, value]) => [key, log(value)])),
    contexts: fields(event.contexts),
    ...data(event),
    exceptions: event.exceptions.map((exception) => ({
      ...exception,
      ...data(exception),
      frames: exception.frames.map((frame) => ({
        ...frame,
        absPath: text(frame.absPath),
        filename: text(frame.filename),
        function: text(frame.function),
        ...(frame.module !== undefined && { module: text(frame.module) }),
      })),
      rawStack: log(exception.rawStack),
      type: text(exception.type),
      value: log(exception.value),
    })),
  }
}
