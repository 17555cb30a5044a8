// Names that earlier versions gave to files and folders, and to fields in them. 1.x and the 2.0 betas are gone: none of these change.

/** At the workspace's top, 1.x kept a folder for each task: in `projects`, later in `tasks`. */
export const TASKS_DIR_NAME = 'tasks'
export const PROJECTS_DIR_NAME = 'projects'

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
