import { z } from 'zod'
import type { ChatId } from '../ids/folder-name.ts'
import type { PartId, SessionId } from '../ids/store-id.ts'
import { TimeSchema } from '../session-message/date.ts'

// What the person lets the agent use on this computer: the settings file, and the rules made of it.

/**
 * `allow`: read, list and change. `ask`: only after the person's yes. `readOnly`: read and list, never
 * change. `never`: nothing at all.
 */
export const LevelSchema = z.enum(['allow', 'ask', 'readOnly', 'never'])
export type Level = z.infer<typeof LevelSchema>

export const PlaceIdSchema = z.enum([
  'output',
  'desktop',
  'documents',
  'downloads',
  'passwords',
  'icloud',
  'drives',
  'appFiles',
  'photos',
  'mediaLibraries',
])
/** A folder, or several, that every computer of a system has and that the settings name. */
export type PlaceId = z.infer<typeof PlaceIdSchema>

const HostPathSchema = z.string().regex(/^(?:\/|[A-Za-z]:[\\/]|\\\\)/, { error: 'Must be an absolute path' })

// A rule whose level or date is damaged still closes its path: forgetting it would open what was closed.
const ruleFields = { addedAt: TimeSchema.catch(new Date(0)), level: LevelSchema.catch('never') }
const FolderRuleSchema = z.object({ path: HostPathSchema, ...ruleFields })

const AppRuleSchema = z.object({
  /** As a script and a card know the app. */
  name: z.string().min(1),
  bundleId: z.string().optional(),
  ...ruleFields,
})

export const ChatPermissionsSchema = z.object({
  grants: z.array(
    z.object({
      path: HostPathSchema,
      grantedAt: TimeSchema,
      /** Absent for a folder. */
      kind: z.literal('file').optional(),
      /** Where the grant came from; `card` for the answer on a card. */
      source: z.string(),
    }),
  ),
  appGrants: z.array(z.object({ app: z.string().trim(), bundleId: z.string().optional(), grantedAt: TimeSchema })),
  /** What the person said "Not now" to in this chat. */
  denials: z.array(z.object({ kind: z.enum(['folder', 'app']), target: z.string(), deniedAt: TimeSchema })),
})
/** What one chat holds on this computer. */
export type ChatPermissions = z.infer<typeof ChatPermissionsSchema>

const ProjectPermissionsSchema = z.object({ folders: z.array(z.object({ path: HostPathSchema, addedAt: TimeSchema })) })

const noChatPermissions = (): ChatPermissions => ({ grants: [], appGrants: [], denials: [] })
const entries = z.record(z.string(), z.unknown()).catch({})
const list = z.array(z.unknown())

/**
 * The permission settings file. What cannot be read is lost for its own entry alone, and rules that
 * name no path or app are set aside under `unreadable`, where they survive the next write and are
 * tried again by the next build. A file whose `folders` are no list is refused as a whole: read as
 * empty, it would open every folder that the person closed.
 */
export const PermissionSettingsShape = z
  .object({
    apps: list.catch([]),
    folders: list.default([]),
    places: entries,
    chats: entries,
    projects: entries,
    dangerouslyAllowEveryFolder: z.boolean().catch(false),
    unreadable: z.object({ apps: list.catch([]), folders: list.catch([]) }).catch({ apps: [], folders: [] }),
  })
  .transform(({ apps, chats, dangerouslyAllowEveryFolder, folders, places, projects, unreadable }) => {
    const appRules = readable(AppRuleSchema, [...apps, ...unreadable.apps])
    const folderRules = readable(FolderRuleSchema, [...folders, ...unreadable.folders])
    const setAside = { apps: appRules.unreadable, folders: folderRules.unreadable }
    return {
      apps: appRules.read,
      folders: folderRules.read,
      places: placeLevels(places),
      chats: eachOr(ChatPermissionsSchema, chats, noChatPermissions),
      projects: eachOr(ProjectPermissionsSchema, projects, () => ({ folders: [] })),
      /** The switch "Use folders without asking". */
      dangerouslyAllowEveryFolder,
      ...(setAside.apps.length + setAside.folders.length > 0 && { unreadable: setAside }),
    }
  })
export type PermissionSettings = z.infer<typeof PermissionSettingsShape>

function readable<Rule>(schema: z.ZodType<Rule>, stored: unknown[]) {
  const read: Rule[] = []
  const unreadable: unknown[] = []
  for (const entry of stored) {
    const parsed = schema.safeParse(entry)
    if (parsed.success) read.push(parsed.data)
    else unreadable.push(entry)
  }
  return { read, unreadable }
}

/** The folder that the person's own files go to is always open, so no setting names it. */
function placeLevels(stored: Record<string, unknown>): Partial<Record<Exclude<PlaceId, 'output'>, Level>> {
  const known = PlaceIdSchema.exclude(['output']).options
  return Object.fromEntries(
    known.flatMap((place) => (Object.hasOwn(stored, place) ? [[place, LevelSchema.catch('never').parse(stored[place])]] : [])),
  )
}

function eachOr<Entry>(schema: z.ZodType<Entry>, stored: Record<string, unknown>, empty: () => Entry): Record<string, Entry> {
  return Object.fromEntries(Object.entries(stored).map(([key, entry]) => [key, schema.safeParse(entry).data ?? empty()]))
}

export type FolderOperation = 'read' | 'list' | 'write'

/** One entry of a rule set; the deepest rule that holds a path decides. */
export type Rule = {
  level: Level
  path: string
  /** `grant` covers what a chat was given, holds by itself or was denied. */
  source: 'system' | 'place' | 'folder' | 'grant'
  place?: PlaceId
  /** The folder may be listed while its place asks. */
  listed?: boolean
  /** What lies there may be read and listed while changes ask. */
  readable?: boolean
  /** The grant is for one file. */
  file?: boolean
  /** The chat was told "Not now". */
  denied?: boolean
  /** The app's own data, and among it a workspace's own data folder. */
  appData?: boolean
  workspaceData?: boolean
  /**
   * The rule keeps agents from changing what the person's programs run there, and says nothing of reading it. What git obeys in a
   * repository is changed by the shell's own git command alone.
   */
  keeps?: 'app' | 'repository'
  /** The rule holds only the entries directly in `path` whose names begin with a dot. */
  dotEntries?: boolean
}

/** The session in whose chat a card would be raised. */
export type RuleAsker = { chatId: ChatId; sessionId: SessionId; partId?: PartId }

/** All rules that one chat is held to. Never changed once made: every reading of the settings makes a new one. */
export type RuleSet = {
  /** The home folder that the rules were made for. */
  readonly home: string
  readonly rules: readonly Rule[]
  readonly dangerouslyAllowEveryFolder: boolean
  /** Folders that some chat of this computer may change: whoever put a link there, it opens nothing. */
  readonly changeable?: readonly string[]
  readonly asker?: RuleAsker
}

/** Whether the agent may go ahead, and the rule that said so. */
export type Reach = {
  level: 'allow' | 'ask' | 'never'
  rule?: Rule
  /** The path names a stream of a file, which no rule opens. */
  stream?: boolean
}
