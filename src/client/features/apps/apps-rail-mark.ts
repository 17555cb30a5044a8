import { atom } from 'jotai'
import { APPS_SEEN_AT_KEY } from '../../../shared/kept-files.ts'
import { keptAtom } from '../../common/base/kept-state.ts'
import type { Place } from '../../common/screen-names/places.ts'

/** When this computer last showed the Apps place, in milliseconds since 1970. */
export const appsSeenAtAtom = keptAtom<number>('layout', APPS_SEEN_AT_KEY, 0)

/** The places that the rail marks as needing a look. */
export const railNewsAtom = atom<readonly Place[]>([])

type AppConnection = {
  status: string
  /** Set if the app was ever connected. */
  connectedAt?: unknown
  updatedAt: number
}

/** Whether a connected app has been signed out since `seenAt`. An app that stays signed out isn't reported again. */
export const appsSignedOutSince = (apps: readonly { connection?: AppConnection }[], seenAt: number): boolean =>
  apps.some(({ connection }) => connection?.status === 'needs-sign-in' && Boolean(connection.connectedAt) && connection.updatedAt > seenAt)
