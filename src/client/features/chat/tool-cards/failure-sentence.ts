import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import type { ToolPart } from '@tesselwick/workspace/lib/session-message/part.ts'

/** The messages for kinds of errors. The first match counts. */
const SENTENCES: [RegExp, string][] = [
  [/\bENOENT\b|no such file/i, 'That file isn’t there anymore.'],
  [/\b(?:EACCES|EPERM)\b|permission denied/i, `${APP_NAME} doesn’t have permission to do this.`],
  [/\bETIMEDOUT\b|timed out/i, 'This took too long, so it was stopped.'],
]
export const DID_NOT_WORK = 'This step didn’t work.'

/** The message for a failed call. Most error texts are meant for developers and aren't shown. */
export function failureSentence({ errorText = '' }: Pick<ToolPart, 'errorText'>): string {
  if (/^This action was /i.test(errorText)) return errorText
  return SENTENCES.find(([kind]) => kind.test(errorText))?.[1] ?? DID_NOT_WORK
}
