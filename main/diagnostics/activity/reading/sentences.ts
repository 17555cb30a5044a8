/*
 * Puts actions and turns of requests into English sentences. A phrase is chosen by the kind of
 * action or assembled from the parts of a turn, with helpers that quote, shorten and list what it
 * contains. Both kinds of sentence go through `line` as the last step, so that it covers every
 * inserted text.
 */
import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { longDuration } from '@tesselwick/shared/duration-words.ts'
import type { PersonAction } from '@tesselwick/workspace/lib/activity/action-log/person-action.ts'
import type { RequestTurn } from '@tesselwick/workspace/lib/activity/turns/request-turn.ts'
import { line } from '../../../base/turns/system-note.ts'
import { FOLDER_VARIABLES } from '../../../permissions/places/folder-variables.ts'
import { shellPath as ofThisShell } from '../../../shell/paths/spelling.ts'

// Describes activity for agents. Titles, errors and addresses come from others, so each sentence is kept to a single line whatever they
// contain.

type ShellPath = (hostPath: string) => string

/** What the person did, without subject and time. Paths are written as the agent's shell expects them. */
export const actionSentence = (action: PersonAction, shellPath: ShellPath = ofThisShell): string => line(words(action, shellPath))

/**
 * `at` spells a path for the shell here; it isn't the time of the action. The switch has no
 * default, so under strict type checks a new kind of action doesn't compile until it has a phrase.
 */
function words(action: PersonAction, at: ShellPath): string {
  switch (action.kind) {
    case 'folder':
      return `opened the folder ${at(action.path)} in Files${action.selected?.length ? `, with ${listed(action.selected, action.more)} selected` : ''}`
    case 'file':
      return `opened ${at(action.path)}`
    case 'open-with':
      return `opened ${at(action.path)} in ${action.app ?? 'another app'}`
    case 'edit':
      return `edited and saved ${at(action.path)}`
    case 'move':
      // `names` may be only a part, with `more` counting the rest: `a.txt` and `b.txt` with 3 more
      // become "a.txt, b.txt, and 3 more".
      return `moved ${listed(action.names, action.more)} from ${at(action.from)} into ${at(action.to)}`
    case 'copy':
      return `copied ${listed(action.names, action.more)} from ${at(action.from)} into ${at(action.to)}`
    case 'rename':
      return `renamed ${at(action.from)} to ${at(action.to)}`
    case 'trash':
      return `moved ${listed(action.paths.map(at), action.more)} to the Trash`
    case 'new-folder':
      return `made the folder ${at(action.path)}`
    case 'chat':
      return `read the chat ${quoted(action.title)}, ${recordsOf(action.id)}`
    case 'page':
      // A missing or empty title leaves just the address, which is cut at its first question mark.
      return action.title ? `visited ${quoted(action.title)} at ${address(action.url)}` : `visited ${address(action.url)}`
    case 'download':
      return `downloaded ${at(action.path)}${action.url === undefined ? '' : ` from ${address(action.url)}`}`
    case 'app':
      return `${APP_WORDS[action.did]} the app ${quoted(action.name)}`
    case 'update':
      return `updated Tesselwick from ${action.from} to ${action.to}`
    case 'permission': {
      // An answer is about a path or an app. The path wins if both are there.
      const what = action.path === undefined ? (action.app ?? '') : at(action.path)
      const chat = `the chat ${quoted(action.title)}`
      return action.did === 'allowed' ? `allowed ${chat} to use ${what}` : `refused ${chat} ${what}`
    }
    case 'error':
      return `saw the error ${quoted(action.message)}${action.where === undefined ? '' : ` (${action.where})`}`
    case 'screen':
      return `opened ${action.name}`
    case 'setting':
      return `changed the setting ${quoted(action.name)} to ${quoted(action.value)}`
    case 'capped':
      // These stand in parentheses because they tell of gaps in the log and not of something the
      // person did.
      return action.of === 'day'
        ? '(the log stopped here for the rest of the day, past its daily limit)'
        : `(${action.dropped} more ${action.of} actions were left out here, past the log's limit)`
  }
}

/** Long lists are stored only in part. */
export const listed = (names: readonly string[], more = 0): string => [...names, ...(more ? [`and ${more} more`] : [])].join(', ')

/**
 * Each phrase must read well before "the app" and a name, as in "signed in to the app".
 */
const APP_WORDS = { 'signed in': 'signed in to', disconnected: 'disconnected', 'failed to sign in': "couldn't sign in to" }

/** Describes the requests made by one piece of work. */
export function turnSentence({ chat, count, failed, models, ms, purpose, surface }: RequestTurn): string {
  // The folder of records is named even if the chat has no title, so that the agent can still find
  // it.
  const where = chat ? `in the chat ${chat.title ? `${quoted(chat.title)}, ` : ''}${recordsOf(chat.id)}` : `from ${surface ?? 'the app'}`
  // Equal errors come with a count. Counts of 3 and 1 give "4 failed", with ×3 after the first
  // error and nothing after the second.
  const failures = failed.map(({ count: times, error }) => `${quoted(error)}${times > 1 ? ` ×${times}` : ''}`)
  const parts = [
    `AI: ${count} ${count === 1 ? 'request' : 'requests'} (${purpose}) ${where}`,
    `model ${models.join(', ') || 'unknown'}`,
    `${longDuration(ms)} from first to last`,
    ...(failed.length ? [`${failed.reduce((sum, { count: times }) => sum + times, 0)} failed: ${failures.join(', ')}`] : []),
  ]
  return line(parts.join(', '))
}

/** Enough to recognize a text. An error can quote a whole answer. */
const MAX_QUOTED = 300
/**
 * A text of exactly 300 characters stays whole; the ellipsis appears from 301 on.
 */
const quoted = (text: string) => `"${text.length > MAX_QUOTED ? `${startOfText(text, MAX_QUOTED)}…` : text}"`

/** The query belongs to the page, and may let others in. */
const address = (url: string) => startOfText(url.replace(/\?.*$/s, ''), MAX_QUOTED)
/**
 * The first `$` is literal. The agent gets a reference to a shell variable followed by the chat's
 * id, and its shell fills in the folder.
 */
const recordsOf = (chatId: string) => `its records in $${FOLDER_VARIABLES.chats}/${chatId}`
