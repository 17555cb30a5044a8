import { AIGatewayModelURI } from '@tesselwick/ai-gateway/lib/model-uri.ts'
import { z } from 'zod'
import { FEATURE_NAMES } from '../../src/shared/feature-flags.ts'
import { NOTIFICATION_MODES } from '../../src/shared/notification-modes.ts'
import { SETTING_NAMES } from '../../src/shared/setting-names.ts'
import { MACHINE_PREFERENCES_NAME } from './machine-settings-names.ts'
import { publisher } from './publisher.ts'
import { createSettingsStore, type SettingsStore } from './settings-store.ts'
import { getWorkspaceConfig } from './workspace-config.ts'

// Everything that the person can choose is one row here. The files, what windows read, the procedures that change it, and what the activity
// log says about it all follow from that row.

type Preference = {
  /** The schema of the value in the file. */
  kept: z.ZodType
  /** Absent for what the app notes by itself, or changes by a procedure of its own making. */
  chosen?: Choice
}
/** How a window sets the preference, through a procedure with this one input. */
export type Choice<Input extends string = string, Value extends z.ZodType = z.ZodType> = {
  input: Input
  value: Value
  /** What the activity log calls the preference, and how it puts the value into words. */
  name: string
  words(value: z.output<Value>): string
  /** The name of the procedure if another room has it. Otherwise it is `preferences.set<Name>`. */
  procedure?: string
}
/** All preferences, whether or not the person can choose them. */
export type Preferences = Readonly<Record<string, Preference>>

const choice = <const Input extends string, Value extends z.ZodType>(
  input: Input,
  value: Value,
  name: string,
  words: (value: z.output<Value>) => string,
): Choice<Input, Value> => ({ input, value, name, words })
const isOn = (name: string) => choice('enabled', z.boolean(), name, (on) => (on ? 'On' : 'Off'))
const wordsIn = (words: Readonly<Record<string, string>>) => (value: string) => (Object.hasOwn(words, value) ? words[value] : value)

const ThemeSchema = z.enum(['system', 'light', 'dark'])
const paths = z.array(z.string())
/** The platform's server that this computer uses. Undefined means the build's own. */
export const PlatformApiServerSchema = z.union([z.enum(['production', 'staging', 'local']), z.object({ custom: z.string() })])
export type PlatformApiServer = z.infer<typeof PlatformApiServerSchema>
/** A microphone, by the browser's id. If that id has changed, the microphone is found by its name. */
const MicrophoneSchema = z.object({ deviceId: z.string(), label: z.string() }).optional()

export const FeatureNameSchema = z.enum(FEATURE_NAMES)

/** The person's preferences for a workspace on this computer. */
export const WORKSPACE_PREFERENCES = {
  agentCompletionNotifications: {
    kept: z.string().optional(),
    chosen: choice('mode', z.string(), SETTING_NAMES.notifications, wordsIn(NOTIFICATION_MODES)),
  },
  blockAds: { kept: z.boolean().default(true), chosen: isOn(SETTING_NAMES['block-ads']) },
  /** The model with which new chats start. */
  defaultModelURI: {
    kept: AIGatewayModelURI.Schema.optional(),
    chosen: choice('modelURI', AIGatewayModelURI.Schema, 'Default model', (uri) => uri.split('?', 1)[0]),
  },
  developerMode: { kept: z.boolean().default(false), chosen: isOn(SETTING_NAMES['developer-mode']) },
  /** Whether each experiment is on, by name. */
  features: { kept: z.record(z.string(), z.boolean()).default({}) },
  /** Addresses of block lists that replace the app's own. */
  filterLists: { kept: z.array(z.url()).optional() },
  /** On unless it is false. The same is true for the next two. */
  offerFeedback: {
    kept: z.boolean().optional(),
    chosen: { ...isOn(SETTING_NAMES['offer-feedback']), procedure: 'problems.setOfferFeedback' },
  },
  shareActionsWithChats: { kept: z.boolean().optional(), chosen: isOn(SETTING_NAMES['share-actions']) },
  suggestNextMessage: { kept: z.boolean().optional(), chosen: isOn(SETTING_NAMES['suggest-next-message']) },
  unpinnedExtensions: { kept: z.array(z.string()).default([]) },
} satisfies Preferences

/** The person's preferences for this computer, whichever workspace is open. */
export const MACHINE_PREFERENCES = {
  /** Undefined means the system's default. */
  dictationMicrophone: {
    kept: MicrophoneSchema,
    chosen: {
      ...choice(
        'microphone',
        MicrophoneSchema,
        SETTING_NAMES['dictation-microphone'],
        (microphone) => microphone?.label ?? 'System default',
      ),
      procedure: 'dictation.setMicrophone',
    },
  },
  dictationSounds: {
    kept: z.boolean().default(true),
    chosen: {
      ...choice('on', z.boolean(), SETTING_NAMES['dictation-sounds'], (on) => (on ? 'On' : 'Off')),
      procedure: 'dictation.setSounds',
    },
  },
  /** Whether somebody has made a new line in a message. Until then, composers say how. */
  hasMadeNewLine: { kept: z.boolean().default(false) },
  /** How many messages were sent while composers said how. */
  sentWithNewLineHint: { kept: z.number().default(0) },
  platformApiServer: { kept: PlatformApiServerSchema.optional() },
  /** Undefined means the default channel. */
  releaseChannel: {
    kept: z.string().optional(),
    chosen: choice('channel', z.string().optional(), SETTING_NAMES['release-channel'], (channel) =>
      channel === undefined ? 'Default' : wordsIn({ stable: 'Stable', beta: 'Beta', nightly: 'Nightly' })(channel),
    ),
  },
  runProgramsWithoutSandbox: { kept: z.boolean().default(false), chosen: isOn(SETTING_NAMES['programs-without-sandbox']) },
  sendErrorReportsAutomatically: {
    kept: z.boolean().default(false),
    chosen: { ...isOn(SETTING_NAMES['send-error-reports']), procedure: 'problems.setSendAutomatically' },
  },
  sidebarPlaces: { kept: z.object({ pinned: paths, unpinned: paths, order: paths }).optional() },
  systemSidebarAdopted: { kept: z.boolean().default(false) },
  theme: {
    kept: ThemeSchema.default('system'),
    chosen: choice('theme', ThemeSchema, SETTING_NAMES.theme, wordsIn({ system: 'System', light: 'Light', dark: 'Dark' })),
  },
} satisfies Preferences

type SchemaOf<Rows extends Preferences> = z.ZodObject<{ [Name in keyof Rows]: Rows[Name]['kept'] }>
const schemaOf = <Rows extends Preferences>(rows: Rows) =>
  z.object(Object.fromEntries(Object.entries(rows).map(([name, { kept }]) => [name, kept]))) as SchemaOf<Rows>

type WorkspacePreferences = z.infer<SchemaOf<typeof WORKSPACE_PREFERENCES>>
export type MachinePreferences = z.infer<SchemaOf<typeof MACHINE_PREFERENCES>>

const workspaces = new Map<string, SettingsStore<WorkspacePreferences>>()
const computers = new Map<string, SettingsStore<MachinePreferences>>()

/** Returns the preferences of a workspace from its machine folder. All callers share one store. */
export const workspacePreferencesIn = (folder: string): SettingsStore<WorkspacePreferences> =>
  storeIn(workspaces, { folder, name: 'preferences', schema: schemaOf(WORKSPACE_PREFERENCES), title: 'workspace preferences' })

/** Returns the preferences of the open workspace. */
export const workspacePreferences = () => workspacePreferencesIn(getWorkspaceConfig().workspaceMachineDir)

export const machinePreferencesIn = (folder: string): SettingsStore<MachinePreferences> =>
  storeIn(computers, { folder, name: MACHINE_PREFERENCES_NAME, schema: schemaOf(MACHINE_PREFERENCES), title: 'machine preferences' })

function storeIn<Value extends object>(stores: Map<string, SettingsStore<Value>>, of: Parameters<typeof createSettingsStore<Value>>[0]) {
  const known = stores.get(of.folder)
  if (known) return known
  const store = createSettingsStore(of)
  store.onChange(() => publisher.publish('preferences.updated', null))
  stores.set(of.folder, store)
  return store
}
