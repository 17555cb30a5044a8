/*
 * Writes the person's actions and the AI requests as CSV, piece by piece, so a long table needn't
 * be held as one string. The requests arrive as a finished table, which is cut into records and
 * merged with the actions by time in a single pass. That works only if both are sorted newest
 * first. Each action gets the same number of cells whatever its kind, which keeps the columns in
 * line.
 */
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import { csvCell } from '@tesselwick/workspace/lib/activity/requests/read-activity.ts'
import { listed } from './reading/sentences.ts'

type Cells = { what: string; item?: string; from?: string; to?: string; address?: string; details?: string }

/**
 * The order here sets both the headers and the cells, so the two can't drift apart.
 */
const ACTION_COLUMNS = [
  ['Item', 'item'],
  ['From', 'from'],
  ['To', 'to'],
  ['Address', 'address'],
  ['Details', 'details'],
] as const satisfies [header: string, field: keyof Cells][]
const ACTION_HEADERS = ['What', ...ACTION_COLUMNS.map(([header]) => header)]

type Exported = {
  /** Newest first. */
  actions?: readonly PersonAction[]
  /** Made by `activityCsv`. */
  requests?: string
}

/**
 * A table of the person's actions, the requests to models, or both, newest first. If there are both, each line says which it is. Long
 * tables can be written in pieces.
 */
export function* exportedLines({ actions, requests }: Exported): Generator<string> {
  if (!actions) {
    if (requests) yield requests
    return
  }
  if (requests === undefined) {
    yield line('Time', ...ACTION_HEADERS)
    for (const action of actions) yield line(action.at, ...actionCells(action))
    return
  }
  const records = recordsOf(requests)
  // Leaves out the first header, since the time has its own column in the merged table. Splitting
  // at commas needs headers that contain none.
  const [, ...requestHeaders] = (records.next().value ?? '').split(',')
  yield `${[row('Time', 'Source', ...ACTION_HEADERS), ...requestHeaders].join(',')}\n`
  // One comma for each empty cell on the other side. With the headers Time, Status and Error, an
  // action's line ends in two commas.
  const noRequest = ','.repeat(requestHeaders.length)
  const noAction = ','.repeat(ACTION_HEADERS.length)
  let next = 0
  for (const record of records) {
    // The time is the first cell, and the rest is copied with its comma and its quoting untouched.
    const comma = record.indexOf(',')
    const time = comma < 0 ? record : record.slice(0, comma)
    const at = Date.parse(time)
    // Writes the actions that are as new as this request or newer, so an action goes first when
    // the times are equal. `next` only moves forward. A time that can't be parsed compares as
    // false, so the actions then wait for a later request or the end.
    for (; next < actions.length && Date.parse(actions[next].at) >= at; next++) yield ofAction(actions[next])
    yield `${time},AI request${noAction}${comma < 0 ? '' : record.slice(comma)}\n`
  }
  // These are older than the last request, or all of the actions if there were no requests.
  for (const action of actions.slice(next)) yield ofAction(action)

  function ofAction(action: PersonAction) {
    return `${row(action.at, 'Your activity', ...actionCells(action))}${noRequest}\n`
  }
}

const row = (...cells: string[]) => cells.map(csvCell).join(',')
const line = (...cells: string[]) => `${row(...cells)}\n`

/** Splits a table into its records. A quoted cell may contain line breaks itself. */
function* recordsOf(csv: string): Generator<string, undefined> {
  let begin = 0
  let isQuoted = false
  // A doubled quote within a cell flips the state twice and so changes nothing. In `"No`, a line
  // break, `""way"""`, the break is met while quoted and skipped, and the last quote closes the
  // cell.
  for (const { 0: sign, index } of csv.matchAll(/["\n]/g)) {
    if (sign === '"') isQuoted = !isQuoted
    else if (!isQuoted) {
      yield csv.slice(begin, index)
      begin = index + 1
    }
  }
  // The last record may lack a line break. A table that ends in one gives no empty record here.
  if (begin < csv.length) yield csv.slice(begin)
}

function actionCells(action: PersonAction): string[] {
  const cells: Cells = cellsOf(action)
  // A field that the kind doesn't have becomes an empty cell and isn't dropped, or the cells after
  // it would move one column to the left.
  return [cells.what, ...ACTION_COLUMNS.map(([, field]) => cells[field] ?? '')]
}

/**
 * With strict null checks, a kind without a case is a compile error, since the function would then
 * return undefined.
 */
function cellsOf(action: PersonAction): Cells {
  switch (action.kind) {
    case 'folder':
      // Without a selection, `details` is undefined and the cell stays empty.
      return { what: 'Opened a folder', item: action.path, details: action.selected && `Selected: ${listed(action.selected, action.more)}` }
    case 'file':
      return { what: 'Opened a file', item: action.path }
    case 'open-with':
      return { what: 'Opened a file in another app', item: action.path, details: action.app }
    case 'edit':
      return { what: 'Edited a file', item: action.path }
    case 'move':
    case 'copy':
      return {
        what: action.kind === 'move' ? 'Moved' : 'Copied',
        item: listed(action.names, action.more),
        from: action.from,
        to: action.to,
      }
    case 'rename':
      return { what: 'Renamed', from: action.from, to: action.to }
    case 'trash':
      return { what: 'Moved to the Trash', item: listed(action.paths, action.more) }
    case 'new-folder':
      return { what: 'Made a folder', item: action.path }
    case 'chat':
      return { what: 'Read a chat', item: action.title, details: action.id }
    case 'page':
      return { what: 'Visited a page', item: action.title, address: action.url }
    case 'download':
      return { what: 'Downloaded a file', item: action.path, address: action.url }
    case 'app':
      return { what: APP_WORDS[action.did], item: action.name }
    case 'update':
      return { what: 'Updated Tesselwick', from: action.from, to: action.to }
    // The item is the path if there is one and otherwise the app. The chat's title goes under the
    // details.
    case 'permission':
      return {
        what: action.did === 'allowed' ? 'Allowed a chat' : 'Refused a chat',
        item: action.path ?? action.app,
        details: action.title,
      }
    case 'error':
      return { what: 'Saw an error', item: action.message, details: action.where }
    case 'screen':
      return { what: 'Opened a screen', item: action.name }
    case 'setting':
      return { what: 'Changed a setting', item: action.name, to: action.value }
    case 'capped':
      return { what: 'Left out past the limit', item: action.of, details: String(action.dropped) }
  }
}

/**
 * The keys are the values of `did` and have to match them exactly, as the text is looked up
 * directly.
 */
const APP_WORDS = {
  'signed in': 'Signed in to an app',
  disconnected: 'Disconnected an app',
  'failed to sign in': 'Couldn’t sign in to an app',
}
