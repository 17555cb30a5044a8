import path from 'node:path'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { FEEDBACK_FILES, FEEDBACK_LIMITS } from '../../../../src/shared/problem-reports/feedback-files.ts'
import type { FeedbackItem } from '../../../../src/shared/problem-reports/reports.ts'
import type { ReportRedactor } from '../redaction/report-redactor.ts'
import { feedbackItem } from './feedback-item.ts'

/** What the person did recently, oldest first, as far as it fits. Undefined if they did nothing. */
export function actionsFeedback(
  actions: readonly PersonAction[],
  { deep }: Pick<ReportRedactor, 'deep'>,
  maxBytes: number = FEEDBACK_LIMITS.actions,
): FeedbackItem | undefined {
  const lines: string[] = []
  let bytes = 0
  for (const action of actions.toReversed()) {
    const line = `${JSON.stringify(deep({ ...redactedAction(action), workspace: undefined }))}\n`
    bytes += Buffer.byteLength(line)
    if (bytes > maxBytes) break
    lines.push(line)
  }
  if (!lines.length) return undefined
  const label = 'Your activity'
  const content = lines.toReversed().join('')
  return feedbackItem({ id: 'actions', kind: 'actions', label, files: [{ content, label, path: FEEDBACK_FILES.actions }] })
}

/** Reduces an action to how the app was used, without saying on what. */
export function redactedAction(action: PersonAction): PersonAction {
  switch (action.kind) {
    case 'folder': {
      const { more: _more, selected: _selected, ...rest } = action
      return { ...rest, path: A_FOLDER }
    }
    case 'new-folder':
      return { ...action, path: A_FOLDER }
    case 'file':
    case 'open-with':
    case 'edit':
      return { ...action, path: kindOf(action.path, 'a file') }
    case 'download':
      return {
        at: action.at,
        kind: action.kind,
        path: kindOf(action.path, 'a file'),
        ...(action.url !== undefined && { url: siteOf(action.url) }),
      }
    case 'move':
    case 'copy':
      return { ...action, from: A_FOLDER, names: action.names.map((name) => kindOf(name)), to: A_FOLDER }
    case 'rename':
      return { ...action, from: kindOf(action.from), to: kindOf(action.to) }
    case 'trash':
      return { ...action, paths: action.paths.map((each) => kindOf(each)) }
    case 'page':
      return { at: action.at, kind: action.kind, url: siteOf(action.url) }
    case 'chat':
      return { ...action, id: '', title: 'another chat' }
    case 'permission':
      return { ...action, id: '', title: 'a chat', ...(action.path !== undefined && { path: A_FOLDER }) }
    case 'error':
      return { ...action, message: action.message.replace(NAMED, '“…”') }
    case 'screen':
      return action.name.startsWith('Tasks ›') ? { ...action, name: 'Tasks' } : action
    case 'app':
    case 'capped':
    case 'setting':
    case 'update':
      return action
  }
}

const A_FOLDER = 'a folder'

/** Matches names and paths in an error message. */
const NAMED = new RegExp(
  [
    '“[^”]*”',
    '"[^"]*"',
    String.raw`'(?:[a-z]:)?[/\\].*'`,
    String.raw`[a-z][a-z\d+.-]{1,20}:\/\/[^\s“”"']+`,
    // A path may contain spaces, so it extends to the end of the phrase.
    String.raw`(?<![^\s(])(?:~|[a-z]:)?[/\\][^\s/\\].*?(?=[:;,] |\. |\.?$)`,
  ].join('|'),
  'gim',
)

/** For example "a .pdf file". A path without an ending that could be a file type is probably a folder, unless something else tells. */
function kindOf(file: string, otherwise = A_FOLDER): string {
  const ending = path.win32.extname(file).toLowerCase()
  return /^\.[a-z\d]{1,10}$/.test(ending) ? `a ${ending} file` : otherwise
}

const siteOf = (url: string) => URL.parse(url)?.hostname.replace(/^www\./, '') || 'a page'
