// Names that earlier versions gave to files and folders, and to fields in them. 1.x and the 2.0 betas are gone: none of these change.

/** At the workspace's top, 1.x kept a folder for each task: in `projects`, later in `tasks`. */
export const TASKS_DIR_NAME = 'tasks'
export const PROJECTS_DIR_NAME = 'projects'
/** The folders of the app that the betas kept there, and that this build has in the data folder. */
export const MOVED_ENTRY_NAMES = ['chats', 'drafts', PROJECTS_DIR_NAME, 'skills', 'apps', 'memory', '.pre-chats']

/** In the private folder of a task, a chat or a project. */
export const SETTINGS_FILE_NAME = 'settings.json'
/** A task's database: 1.x wrote the first name, its last builds and the first betas the second. Both are stores like `chat.db`. */
export const LEGACY_DB_FILE_NAME = 'sessions.db'
export const LEGACY_TASK_DB_FILE_NAME = 'task.db'
export const CHAT_DB_FILE_NAME = 'chat.db'
/** What SQLite keeps of one database: the file itself, and what lies beside it. */
export const DB_FILE_SUFFIXES = ['', '-wal', '-shm', '-journal'] as const

/** What a task's page remembered: 1.x wrote the first name. */
export const LEGACY_STATE_FILE_NAME = 'task-state.json'
export const TASK_STATE_FILE_NAME = 'state.json'

/** In a task's folder, beside its private one: the settings of the oldest builds, and where they kept what the person sent. */
export const ROOT_SETTINGS_FILE_NAMES = ['task.json', 'tesselwick.json'] as const
export const LEGACY_ATTACHMENT_DIR_NAMES = ['uploads', 'files'] as const
/** A task's work and, in the folder `tmp` there, copies of the browser's profile. */
export const TASK_WORK_DIR_NAME = 'work'
export const BROWSER_PROFILE_CLONE_PREFIX = 'browser-profile-'
/** What a task handed to the person. */
export const TASK_OUTPUT_DIR_NAME = 'output'

/** The field of a task's settings that names the 1.x project it was filed under. */
export const TASK_PROJECT_KEY = 'projectId'
/** The id of a 1.x project, in its settings. A task's has another form. */
export const LEGACY_PROJECT_ID = /^prj_[0-9A-Za-z]{1,64}$/
/** In a 1.x project's folder: what its tasks were told. */
export const PROJECT_INSTRUCTIONS_FILE_NAME = 'INSTRUCTIONS.md'

/** In a beta chat's folder: the home of agent-browser (in the private folder), and the notes from one window to the next. */
export const AGENT_BROWSER_HOME_DIR_NAME = 'agent-browser'
export const LEGACY_HANDOFF_NOTES_PATH = ['notes', 'handoff.md'] as const
/** In a beta chat's folder: what the app made again whenever it was missing. */
export const REBUILT_ENTRY_NAMES: ReadonlySet<string> = new Set(['.shell-bin', '.package-cache'])
/** In the data folder: left by the betas' support of other browsers. */
export const EXTERNAL_BROWSER_TMP_DIR_NAME = 'external-browser-tmp'

// --- 1.x's settings: files at the top of the app's user-data folder

/** One object: what the person chose for the computer and for the workspace, and what the app remembered of the computer. */
export const LEGACY_PREFERENCES = 'preferences.json'
/** Encrypted. A packaged build removes them from the top once their copies are in the workspace's settings. */
export const PACKAGED_SECRET_FILES = [
  'provider-configs.enc',
  'chatgpt-account.enc',
  'grok-account.enc',
  'session.enc',
  'app-credentials.enc',
  'app-oauth.enc',
] as const
const COPIED_SETTINGS = ['features.json', 'state.json', 'downloads.json', 'external-app-links.json', 'bookmarks.json'] as const
/** Copied into the settings of the workspace in the app's data, since an earlier build may be started again. */
export const COPIED_FILES = [...COPIED_SETTINGS, ...PACKAGED_SECRET_FILES] as const
/** These move there. */
export const MOVED_FILES = ['drafts.json', 'history.json', 'layout.json', 'view.json', 'window-state.json', 'app-connections.json'] as const
/** What is left of them at the top, where every store has taken its own. */
export const LEGACY_ROOT_SETTINGS = [LEGACY_PREFERENCES, ...COPIED_SETTINGS] as const
/** Of a ChatGPT plan, before the account had a record of its own: also among a workspace's keys. */
export const LEGACY_CHATGPT_PLAN_FILES = ['chatgpt-plan.json', 'chatgpt-plan.enc'] as const
/** A Claude account's sign-in, before each workspace had its own. */
export const LEGACY_CLAUDE_ACCOUNT_DIR_NAME = 'claude-account'
/** Scripts that installed an update once the app had ended. */
export const INSTALL_SCRIPT_NAME = /^tesselwick-install-\d+\.sh$/
/** Pictures of pages that tabs show. A folder at the top of the user-data folder, later one in a workspace's data folder. */
export const PAGE_THUMBNAILS_DIR_NAME = 'page-thumbnails'

// --- A beta's settings of one workspace: a folder in its data folder

export const SETTINGS_DIR_NAME = 'settings'
/** There while the app takes 1.x's settings in. */
export const TAKE_IN_MARKER = '.taking-in.json'
/** What belongs to the keys, beside every file that ends in `.enc`. */
export const KEY_FILES = ['app-connections.json'] as const
export const BROWSER_FILES = ['downloads.json', 'external-app-links.json', 'browser-extensions.json', 'site-capture.json'] as const
export const WINDOW_FILES = ['layout.json', 'view.json', 'window-state.json'] as const
/** What is the same on every computer. */
export const TRAVELING_FILES = ['bookmarks.json'] as const
/**
 * The member of a beta's `drafts.json` that lists the messages not sent yet, each with `id`, `text`, `createdAt`, `updatedAt`, the
 * `topicId` of its project, and `attached`: what goes with it, each with its `path`.
 */
export const KEPT_DRAFTS_KEY = 'drafts'

/** In the data folder: browser profiles, the browser's history, what 1.2 kept, and how far the folders were brought up to date. */
export const BROWSER_PROFILE_DIR_NAMES = ['app-session', 'browser-session'] as const
export const HISTORY_DB_FILE_NAME = 'history.db'
export const DEAD_DATA_FILES = ['workspace.db', 'migrations.json'] as const
export const DEAD_WINDOW_FILE_NAME = 'window.json'
export const LAYOUT_VERSION_MARKER = '.layout-version'
export const LEGACY_PROJECTS_MARKER = '.legacy-projects-migrated'
/** At the workspace's top: the permissions that the person gave. */
export const TOP_LEVEL_PERMISSIONS = 'permissions.json'
/** In this computer's browser folder: where a beta's browser put downloads before they had their place. */
export const BROWSER_DOWNLOADS_DIR_NAME = 'downloads'

// --- The person's folders

/** An early beta's draft, in a folder named by its id: the words, beside the record in its private folder. */
export const BETA_DRAFT_FILE_NAME = 'draft.md'
/** At the workspace's top, where later betas kept drafts, projects, apps and what a chat made. */
export const TOP_LEVEL_DRAFTS_FOLDER_NAME = 'Drafts'
export const TOPICS_FOLDER_NAME = 'Topics'
export const APPS_FOLDER_NAME = 'Apps'
export const CHATS_FOLDER_NAME = 'Chats'
/**
 * A project's words, when projects were topics, and before its `AGENTS.md`. Beside the latter, the settings in its private folder hold
 * `id`, `createdAt`, `emoji`, `icon`, `color`, `about` and `retired`, and `folders` as a task's do.
 */
export const TOPIC_FILE_NAME = 'TOPIC.md'
export const INSTRUCTIONS_FILE_NAME = 'instructions.md'
/** The transcript of a chat. Its front matter says `chat: tesselwick://chat/<id>`, or the bare id; so does a link in the line below. */
export const CHAT_FILE_NAME = 'CHAT.md'
/** An app's folder: by its name in `Apps`, by its slug in the data folder, where it had the other two files. */
export const APP_FILE_NAME = 'APP.md'
export const MANIFEST_FILE_NAME = 'app.json'
export const GUIDE_FILE_NAME = 'guide.md'
