import os from 'node:os'
import path from 'node:path'

/** The hidden folder in a workspace with all of the app's own data. */
export const PRIVATE_FOLDER_NAME = '.tesselwick'

/** Names that people see and edit: two folders at the top of the workspace, and the file with a project's instructions. */
export const MEMORY_FOLDER_NAME = 'Memory'
export const SKILLS_FOLDER_NAME = 'Skills'
export const PROJECT_FILE_NAME = 'AGENTS.md'

/** The names of the entries in the data folder. Only upgrades still read `apps`. */
export const WORKSPACE_DATA_ENTRIES = {
  chats: 'chats',
  devices: 'devices',
  drafts: 'drafts',
  setAside: '.pre-chats',
  memory: 'memory',
  skills: 'skills',
  topics: 'topics',
  window: 'window',
  apps: 'apps',
} as const

/** The names of the entries of a workspace's machine folder, which never leaves this computer. */
export const WORKSPACE_MACHINE_ENTRIES = {
  keys: 'keys',
  state: 'state.json',
  browser: 'browser',
  window: 'window',
  permissions: 'permissions.json',
  appServers: 'app-servers',
  preferences: 'preferences.json',
  openMark: 'open.lock',
  workFolders: 'work-folders.json',
  database: 'workspace.db',
  chatFolders: 'chat-folders.json',
  feedbackOffers: 'feedback-offers.json',
  owner: 'owner.json',
  moveLock: 'move.lock',
  skillFolders: 'skill-folders.json',
  changes: 'changes',
  noted: 'noted',
  chatTemp: 'temp',
  chatTools: 'tools',
  cleanedRecords: 'cleaned-records.json',
  activitySharing: 'activity-sharing.json',
  currentChats: 'current-chats.json',
  leftBehind: 'left-behind.json',
  earlyDrafts: 'early-drafts',
  keptReplies: 'kept-replies',
  identityCopy: 'workspace.json',
} as const

/**
 * Folders of a chat. `attachments` has files that the person sent and is in the chat's record folder. The others are in its work folder.
 */
export const CHAT_FOLDER_NAMES = {
  attachments: 'attachments',
  downloads: 'downloads',
  toolOutput: 'tool-output',
} as const

/** The paths of a workspace's own files. Reads and creates nothing. */
export function workspaceLayout(workspaceDir: string) {
  const dataDir = path.join(workspaceDir, PRIVATE_FOLDER_NAME)
  const at = (entry: keyof typeof WORKSPACE_DATA_ENTRIES) => path.join(dataDir, WORKSPACE_DATA_ENTRIES[entry])
  return {
    dataDir,
    chatsDir: at('chats'),
    devicesDir: at('devices'),
    draftsDir: at('drafts'),
    setAsideDir: at('setAside'),
    memoryDir: at('memory'),
    skillsDir: at('skills'),
    topicsDir: at('topics'),
    windowDir: at('window'),
  }
}

/** The home folder in which the app keeps the chats' work folders. */
export const dataHome = () => os.homedir()

/** The app's data folder in a home folder, and the folder in it with the work folders of all workspaces. */
export function homeDataLayout(home: string = dataHome()) {
  const dataDir = path.join(home, PRIVATE_FOLDER_NAME)
  return { dataDir, workDir: path.join(dataDir, 'work') }
}

/** The file that says which workspace a folder is, and in which form it is kept. */
export const identityFile = (workspaceDir: string): string => path.join(workspaceLayout(workspaceDir).dataDir, 'workspace.json')
