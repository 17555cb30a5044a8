// Names of files, folders and fields in earlier versions. Version 1 and the betas of version 2 are finished, so these names never change.

/** At the top of the workspace, version 1 kept a folder for each task, first in `projects` and later in `tasks`. */
export const TASKS_DIR_NAME = 'tasks'
export const PROJECTS_DIR_NAME = 'projects'
/** The app's folders that the betas kept at the top of the workspace and that are now in its data folder. */
export const MOVED_ENTRY_NAMES = ['chats', 'drafts', PROJECTS_DIR_NAME, 'skills', 'apps', 'memory', '.pre-chats']

/** In the private folder of a task, a chat or a project. */
export const SETTINGS_FILE_NAME = 'settings.json'
/**
 * A task's database. Version 1 used the first name, and its last builds and the first betas the second. Both have the same format as
 * `chat.db`.
 */
export const LEGACY_DB_FILE_NAME = 'sessions.db'
export const LEGACY_TASK_DB_FILE_NAME = 'task.db'
export const CHAT_DB_FILE_NAME = 'chat.db'
/** The endings of all files that belong to one SQLite database. */
export const DB_FILE_SUFFIXES = ['', '-wal', '-shm', '-journal'] as const

/** What a task's page remembered. Version 1 used the first name. */
export const LEGACY_STATE_FILE_NAME = 'task-state.json'
export const TASK_STATE_FILE_NAME = 'state.json'

/** In a task's folder, beside its private one: the settings of the oldest builds, and their folders for files that the person sent. */
export const ROOT_SETTINGS_FILE_NAMES = ['task.json', 'tesselwick.json'] as const
export const LEGACY_ATTACHMENT_DIR_NAMES = ['uploads', 'files'] as const
/** A task's work. Its `tmp` folder contained copies of the browser's profile. */
export const TASK_WORK_DIR_NAME = 'work'
export const BROWSER_PROFILE_CLONE_PREFIX = 'browser-profile-'
/** The files that a task gave to the person. */
export const TASK_OUTPUT_DIR_NAME = 'output'

/** The field in a task's settings with the id of its project in version 1. */
export const TASK_PROJECT_KEY = 'projectId'
/** The id of a project of version 1, in its settings. Tasks' ids look different. */
export const LEGACY_PROJECT_ID = /^prj_[0-9A-Za-z]{1,64}$/
/** In the folder of a version 1 project: the instructions for its tasks. */
export const PROJECT_INSTRUCTIONS_FILE_NAME = 'INSTRUCTIONS.md'

/** In a beta chat's folder: the home folder of agent-browser, inside the private folder, and the agent's notes for after a cut. */
export const AGENT_BROWSER_HOME_DIR_NAME = 'agent-browser'
export const LEGACY_HANDOFF_NOTES_PATH = ['notes', 'handoff.md'] as const
/** In a beta chat's folder: what the app recreated whenever it was missing. */
export const REBUILT_ENTRY_NAMES: ReadonlySet<string> = new Set(['.shell-bin', '.package-cache'])
/** In the data folder: left over from the betas' support for other browsers. */
export const EXTERNAL_BROWSER_TMP_DIR_NAME = 'external-browser-tmp'

// --- Settings of version 1: files at the top of the app's user-data folder

/** One object with the person's choices for the computer and for the workspace, and what the app remembered about the computer. */
export const LEGACY_PREFERENCES = 'preferences.json'
/** Encrypted files. A packaged build deletes them from the top after copying them to the workspace's settings. */
export const PACKAGED_SECRET_FILES = [
  'provider-configs.enc',
  'chatgpt-account.enc',
  'grok-account.enc',
  'session.enc',
  'app-credentials.enc',
  'app-oauth.enc',
] as const
const COPIED_SETTINGS = ['features.json', 'state.json', 'downloads.json', 'external-app-links.json', 'bookmarks.json'] as const
/** Copied to the settings of the workspace in the app's data, and not moved, because an earlier build may be started again. */
export const COPIED_FILES = [...COPIED_SETTINGS, ...PACKAGED_SECRET_FILES] as const
/** Moved to those settings. */
export const MOVED_FILES = ['drafts.json', 'history.json', 'layout.json', 'view.json', 'window-state.json', 'app-connections.json'] as const
/** What remains at the top after every store has taken its own settings. */
export const LEGACY_ROOT_SETTINGS = [LEGACY_PREFERENCES, ...COPIED_SETTINGS] as const
/** The sign-in of a ChatGPT plan before the account had its own record. Also found among a workspace's keys. */
export const LEGACY_CHATGPT_PLAN_FILES = ['chatgpt-plan.json', 'chatgpt-plan.enc'] as const
/** The sign-in of a Claude account before each workspace had its own. */
export const LEGACY_CLAUDE_ACCOUNT_DIR_NAME = 'claude-account'
/** Scripts that installed an update after the app had ended. */
export const INSTALL_SCRIPT_NAME = /^tesselwick-install-\d+\.sh$/
/** Pictures of the pages in tabs. This folder was at the top of the user-data folder, and later in a workspace's data folder. */
export const PAGE_THUMBNAILS_DIR_NAME = 'page-thumbnails'

// --- Settings of one workspace in a beta: a folder in its data folder

export const SETTINGS_DIR_NAME = 'settings'
/** Exists while the app imports the settings of version 1. */
export const TAKE_IN_MARKER = '.taking-in.json'
/** Files that belong to the keys, besides every file that ends in `.enc`. */
export const KEY_FILES = ['app-connections.json'] as const
export const BROWSER_FILES = ['downloads.json', 'external-app-links.json', 'browser-extensions.json', 'site-capture.json'] as const
export const WINDOW_FILES = ['layout.json', 'view.json', 'window-state.json'] as const
/** Files that are the same on every computer. */
export const TRAVELING_FILES = ['bookmarks.json'] as const
/**
 * The field in a beta's `drafts.json` with the list of unsent messages. Each has `id`, `text`, `createdAt`, `updatedAt`, the `topicId` of
 * its project, and `attached`, a list of items with a `path`.
 */
export const KEPT_DRAFTS_KEY = 'drafts'

/** In the data folder: browser profiles, the browser's history, files of version 1.2, and a marker of how far the folders were upgraded. */
export const BROWSER_PROFILE_DIR_NAMES = ['app-session', 'browser-session'] as const
export const HISTORY_DB_FILE_NAME = 'history.db'
export const DEAD_DATA_FILES = ['workspace.db', 'migrations.json'] as const
export const DEAD_WINDOW_FILE_NAME = 'window.json'
export const LAYOUT_VERSION_MARKER = '.layout-version'
export const LEGACY_PROJECTS_MARKER = '.legacy-projects-migrated'
/** At the top of the workspace: the permissions that the person gave. */
export const TOP_LEVEL_PERMISSIONS = 'permissions.json'
/** In this computer's browser folder: where a beta's browser put downloads temporarily. */
export const BROWSER_DOWNLOADS_DIR_NAME = 'downloads'

// --- The person's folders

/** The text of an early beta's draft. The draft's folder was named by its id, and its record was in the private folder. */
export const BETA_DRAFT_FILE_NAME = 'draft.md'
/** At the top of the workspace, where later betas kept drafts, projects, apps and the chats' results. */
export const TOP_LEVEL_DRAFTS_FOLDER_NAME = 'Drafts'
export const TOPICS_FOLDER_NAME = 'Topics'
export const APPS_FOLDER_NAME = 'Apps'
export const CHATS_FOLDER_NAME = 'Chats'
/**
 * A project's instructions, from when projects were called topics and from before `AGENTS.md`. With the latter, the settings in the
 * project's private folder contain `id`, `createdAt`, `emoji`, `icon`, `color`, `about`, `retired`, and `folders` like a task's.
 */
export const TOPIC_FILE_NAME = 'TOPIC.md'
export const INSTRUCTIONS_FILE_NAME = 'instructions.md'
/**
 * The transcript of a chat. Its front matter contains `chat: tesselwick://chat/<id>` or just the id, and the line below has a link to the
 * chat.
 */
export const CHAT_FILE_NAME = 'CHAT.md'
/**
 * Files in an app's folder. In `Apps`, the folder was named after the app. In the data folder, it was named by the app's slug and had the
 * other two files.
 */
export const APP_FILE_NAME = 'APP.md'
export const MANIFEST_FILE_NAME = 'app.json'
export const GUIDE_FILE_NAME = 'guide.md'
