import { APP_NAME } from '@tesselwick/shared/app-name.ts'
import type { UpdateStatus } from '../../../shared/updates.ts'

/** What the badge in the window's corner shows about an update. */
export type BadgeState =
  | { type: 'checking' | 'installing' | 'not-available' | 'cant-update' }
  /** `progress` goes from 0 to 100. */
  | { type: 'downloading'; progress: number }
  | { type: 'downloaded'; version?: string }
  | { type: 'error'; message?: string }

type Standing = { status: UpdateStatus['type']; progress?: number; version?: string; errorMessage?: string }

function getBadgeState({ errorMessage, progress = 0, status, version }: Standing): BadgeState | undefined {
  switch (status) {
    case 'available':
    case 'downloading':
      return { type: 'downloading', progress }
    case 'downloaded':
      return { type: 'downloaded', version }
    case 'error':
      return { type: 'error', message: errorMessage }
    case 'checking':
    case 'installing':
    case 'not-available':
      return { type: status }
    case 'canceled':
    case 'inactive':
      return undefined
  }
}

export function getAriaLabel(state: BadgeState): string {
  switch (state.type) {
    case 'cant-update':
      return `${APP_NAME} can’t update itself`
    case 'checking':
      return 'Checking for updates'
    case 'downloaded':
      return state.version ? `Update ${state.version} ready` : 'Update ready'
    case 'downloading':
      return 'Downloading update'
    case 'error':
      return state.message ? `Update failed: ${state.message}` : 'Update failed'
    case 'installing':
      return 'Restarting to update'
    case 'not-available':
      return 'No updates available'
  }
}

/**
 * What the corner shows for a status. Automatic checks show nothing until they find an update. If the person asked for an update and the
 * build can't update itself, it says so.
 */
export function cornerBadge(status: UpdateStatus): BadgeState | undefined {
  if ('notifyUser' in status && !status.notifyUser) return undefined
  if (status.type === 'inactive') return { type: 'cant-update' }
  return getBadgeState({
    status: status.type,
    ...('progress' in status && { progress: status.progress }),
    ...('version' in status && { version: status.version }),
    ...('message' in status && { errorMessage: status.message }),
  })
}
