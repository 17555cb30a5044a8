import { joint } from '@tesselwick/shared/joint.ts'
import type { MoveNotMade } from './notice.ts'
import type { OwnNoticesFacts } from './own-notices.ts'

type OpenFolder = { path: string; recordsId: string | undefined }

export type NoticesServices = Pick<
  OwnNoticesFacts,
  'allowsProgramsWithoutSandbox' | 'isBrowserSandboxOff' | 'downloadUrl' | 'hasReleaseNotes' | 'leftBehind' | 'trashName' | 'workspaceId'
> & {
  /** The release channel that the person chose. */
  channel: () => string | undefined
  isWindowFocused: () => boolean
  /** The open workspace's folder, and the id of the records there. */
  openFolder: () => OpenFolder
  /** Set if the open workspace's folder had lost its records, so that this launch created new ones. */
  startedOver: () => { at: number; path: string } | undefined
  /** Set if this launch should have moved the workspace's folder but couldn't. */
  moveNotMade: () => MoveNotMade | undefined
}

/** What notices need to know about the rest of the app. */
export const appAroundNotices = joint<() => NoticesServices>('appAroundNotices', () => {
  throw new Error('The notices were not told of the app around them')
})
export const noticesServices = (): NoticesServices => appAroundNotices()()
