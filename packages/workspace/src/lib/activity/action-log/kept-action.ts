import { startOfText } from '@tesselwick/shared/cut-text.ts'
import { redactSecrets } from '@tesselwick/shared/secrets.ts'
import type { ActionToLog } from './person-action.ts'

/** A day has room for thousands of actions: one that moved 20,000 files would fill it alone. */
const MAX_NAMES = 100
const MAX_ERROR_LENGTH = 2000

/**
 * An action as the log keeps it: the first of many names with how many there were more, and texts without what lets others in. A new chat
 * goes by what the person wrote first.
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
