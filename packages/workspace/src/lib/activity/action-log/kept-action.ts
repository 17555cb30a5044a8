import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { redactSecrets } from '@tesselwick/shared/secrets.ts'
import type { ActionToLog } from './person-action.ts'

/** A day's file has room for thousands of actions. Without this limit, a single one that moved 20,000 files would fill it. */
const MAX_NAMES = 100
const MAX_ERROR_LENGTH = 2000

/**
 * Shortens an action for the log: long lists keep their first names and the number of further ones, and secrets are removed from texts. A
 * new chat is named by the beginning of the person's first message.
 */
export function keptAction(action: ActionToLog): ActionToLog {
  switch (action.kind) {
    case 'error':
      return { ...action, message: startOfText(redactSecrets(action.message), MAX_ERROR_LENGTH) }
    case 'chat':
      return { ...action, title: redactSecrets(action.title) }
    case 'screen':
      return { ...action, name: redactSecrets(action.name) }
    case 'folder':
      return isLong(action.selected) ? { ...action, selected: action.selected.slice(0, MAX_NAMES), ...restOf(action.selected) } : action
    case 'copy':
    case 'move':
      return isLong(action.names) ? { ...action, names: action.names.slice(0, MAX_NAMES), ...restOf(action.names) } : action
    case 'trash':
      return isLong(action.paths) ? { ...action, paths: action.paths.slice(0, MAX_NAMES), ...restOf(action.paths) } : action
    default:
      return action
  }
}

const isLong = (names: readonly string[] | undefined): names is string[] => names !== undefined && names.length > MAX_NAMES
const restOf = (names: readonly string[]) => ({ more: names.length - MAX_NAMES })
