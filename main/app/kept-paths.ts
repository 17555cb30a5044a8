/** The stores that `followMoves` or `followPlaces` keeps up to date. */
const FOLLOWS = 'follows each move'
/** Written once and never changed. `placeNow` finds the file whenever somebody asks for it. */
const LOOKED_UP = 'is looked up when it is needed'

/**
 * Everything that the app keeps under the path of a person's file or folder, and how it stays with the file when that moves. If you begin to
 * keep something under a path, add it here, and to the table in `kept-paths.test.ts` or beside its store.
 */
export const KEPT_UNDER_PATHS = {
  'pinned places': FOLLOWS,
  'tabs of all windows': FOLLOWS,
  'looks of folders': FOLLOWS,
  'files and folders of drafts': FOLLOWS,
  bookmarks: FOLLOWS,
  'files opened last': FOLLOWS,
  'visits to pages on this computer': FOLLOWS,
  downloads: FOLLOWS,
  'microphone and camera settings of pages on this computer': FOLLOWS,
  'what pages on this computer have stored': FOLLOWS,
  'notices of earlier texts': FOLLOWS,
  'what agents may do with folders, for all, a chat or a project': FOLLOWS,
  'what Undo in Files takes back': FOLLOWS,
  'files that a running command may change': FOLLOWS,
  'open files with their unsaved text': FOLLOWS,

  'files that a chat names': LOOKED_UP,
  'versions of files': LOOKED_UP,
  'files attached to a message': LOOKED_UP,
  'folders of projects': LOOKED_UP,

  'guarded folders of skills that the person agreed to': 'the system asks for each place anew',
  'questions of agents that wait for an answer': 'name the place that the agent asked for',
  '“Open with” choices': 'belongs to a kind of file, not to one file',
  'previews, thumbnails and icons': 'is made again from the file',
  'pictures of the app’s windows': 'lies in the app’s own data, where nothing is moved',
  'the log of what the person did': 'tells what things were called at the time',
  'the workspace’s own folders': 'can’t be moved in the app while the workspace is open',
} as const satisfies Record<string, string>
