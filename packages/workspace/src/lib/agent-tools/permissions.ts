import { z } from 'zod'
import type { ChatId } from '../ids/folder-name.ts'
import type { PartId, SessionId } from '../ids/store-id.ts'
import { TimeSchema } from '../session-message/date.ts'

// What agents may use on this computer: the person's settings file and the rules made from it.

/**
 * `allow`: read, list and change.
 * `ask`: only after the person agrees.
 * `readOnly`: read and list, never change.
 * `never`: no access.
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
/** One or several well-known folders of the operating system that the settings refer to by name. */
export type PlaceId = z.infer<typeof PlaceIdSchema>

const HostPathSchema = z.string().regex(/^(?:\/|[A-Za-z]:[\\/]|\\\\)/, { error: 'Must be an absolute path' })

// If the level or date of a rule is damaged, the rule still blocks its path. Dropping it would open what the person had closed.
const ruleFields = { addedAt: TimeSchema.catch(new Date(0)), level: LevelSchema.catch('never') }
const FolderRuleSchema = z.object({
  path: HostPathSchema,
  ...ruleFields,
  /** For something in the trash or a copy that isn't finished. The rule goes with it, and the person's own rule is still where it was. */
  isPassing: z.literal(true).optional().catch(undefined),
})

const AppRuleSchema = z.object({
  /** The name that scripts and cards use for the app. */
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
      /** How the chat got this permission. `card`: the person agreed on a card. */
      source: z.string(),
    }),
  ),
  appGrants: z.array(z.object({ app: z.string().trim(), bundleId: z.string().optional(), grantedAt: TimeSchema })),
  /** Requests to which the person said "Not now" in this chat. */
  denials: z.array(
    z.object({
      kind: z.enum(['folder', 'app']),
      target: z.string(),
      deniedAt: TimeSchema,
      /** The person has written a message since, so the agent may ask again. */
      asksAgain: z.literal(true).optional(),
    }),
  ),
})
/** The permissions of one chat on this computer. */
export type ChatPermissions = z.infer<typeof ChatPermissionsSchema>

const ProjectPermissionsSchema = z.object({ folders: z.array(z.object({ path: HostPathSchema, addedAt: TimeSchema })) })

export const noChatPermissions = (): ChatPermissions => ({ grants: [], appGrants: [], denials: [] })
const entries = z.record(z.string(), z.unknown()).catch({})
const list = z.array(z.unknown())

/**
 * The permission settings file. An unreadable entry affects nothing but itself. Rules without a valid path or app are moved to
 * `unreadable`, so that they survive the next write and later builds can try them again. If `folders` isn't a list, the whole file is
 * refused: treating it as empty would open every folder that the person closed.
 */
export const PermissionSettingsShape = z
  .object({
    apps: list.catch([]),
    folders: list.default([]),
    places: entries,
    chats: entries,
    projects: entries,
    dangerouslyAllowEveryFolder: z.boolean().catch(false),
    onceOpen: list.catch([]),
    unreadable: z.object({ apps: list.catch([]), folders: list.catch([]) }).catch({ apps: [], folders: [] }),
  })
  .transform(({ apps, chats, dangerouslyAllowEveryFolder, folders, onceOpen, places, projects, unreadable }) => {
    const appRules = readable(AppRuleSchema, [...apps, ...unreadable.apps])
    const folderRules = readable(FolderRuleSchema, [...folders, ...unreadable.folders])
    const setAside = { apps: appRules.unreadable, folders: folderRules.unreadable }
    const once = onceOpen.flatMap((folder) => HostPathSchema.safeParse(folder).data ?? [])
    return {
      apps: appRules.read,
      folders: folderRules.read,
      places: placeLevels(places),
      chats: eachOr(ChatPermissionsSchema, chats, noChatPermissions),
      projects: eachOr(ProjectPermissionsSchema, projects, () => ({ folders: [] })),
      /** The switch "Use folders without asking". */
      dangerouslyAllowEveryFolder,
      /** Folders that agents could change at some time. What they left there is still there. */
      ...(once.length > 0 && { onceOpen: once }),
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

/** Leaves out `output`, the folder for the person's own files. It is always open, so no setting names it. */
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

/** One rule of a rule set. For each path, the rule of the deepest folder that contains it decides. */
export type Rule = {
  level: Level
  path: string
  /** `grant` covers permissions that a chat was given, always has or was denied. */
  source: 'system' | 'place' | 'folder' | 'grant'
  place?: PlaceId
  /** The folder may be listed although its place requires asking. */
  listed?: boolean
  /** The contents may be read and listed, but changes require asking. */
  readable?: boolean
  /** The permission is for a single file. */
  file?: boolean
  /** The person said "Not now" in this chat. The level is `ask` after their next message. */
  denied?: boolean
  /** The disk in this place doesn't answer, so nothing on it can be used until it does. */
  silent?: boolean
  /** Set for the app's own data. `workspaceData` is set as well for a workspace's data folder. */
  appData?: boolean
  workspaceData?: boolean
  /**
   * The rule protects what the person's programs run there from changes, but doesn't restrict reading. Only the shell's own git command may
   * change the files that git obeys in a repository.
   */
  keeps?: 'app' | 'repository'
  /**
   * There are too many repositories to make each read-only for every program, so this one is watched while programs run elsewhere. `path` is its
   * real path.
   */
  isWatched?: true
  /** The rule covers only entries directly in `path` whose names begin with a dot. */
  dotEntries?: boolean
}

/** The session that would raise the card. */
export type RuleAsker = { chatId: ChatId; sessionId: SessionId; partId?: PartId }

/** All rules that apply to one chat. Each time the settings are read, a new set is made. Until then, only protected places are added. */
export type RuleSet = {
  /** The home folder that the rules were made for. */
  readonly home: string
  readonly rules: readonly Rule[]
  readonly dangerouslyAllowEveryFolder: boolean
  /** Folders that some chat on this computer may change. Links in them give access to nothing, whoever made them. */
  readonly changeable?: readonly string[]
  readonly asker?: RuleAsker
}

/** Whether the agent may go ahead, and the rule that said so. */
export type Reach = {
  level: 'allow' | 'ask' | 'never'
  rule?: Rule
  /** The path names an alternate data stream of a file, which no rule allows. */
  stream?: boolean
}
