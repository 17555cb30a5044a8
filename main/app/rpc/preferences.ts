/*
 * Lets windows read the settings, once or as a live stream, and change them. Both reads go through
 * `preferencesForWindows`, which merges the workspace's settings with the machine's; the live one
 * subscribes to `preferences.updated` to know when to read again. Setters are generated from the
 * rows of the two preference tables, next to a few procedures written by hand. The generated
 * setters and the two `note` procedures write through `choose`, so a full disk doesn't make them
 * fail.
 */
import { isDiskFull } from '@tesselwick/workspace/lib/files/disk-refusal.ts'
import { z } from 'zod'
import { liveRead } from '../../base/live-read.ts'
import {
  MACHINE_PREFERENCES,
  PlatformApiServerSchema,
  WORKSPACE_PREFERENCES,
  type Choice,
  type Preferences,
} from '../../base/preferences.ts'
import { procedure } from '../../base/procedures.ts'
import { publisher } from '../../base/publisher.ts'
import type { SettingsStore } from '../../base/settings-store.ts'
import { liveDefaultModelURI } from '../../providers/default-model-preference.ts'
import { platformApiBaseUrl } from '../launch/platform-api.ts'
import { relaunchWith } from '../workspaces/placing/relaunch-with.ts'
import { getMachinePreferences, getWorkspacePreferences } from '../workspaces/preferences.ts'

/** The preferences that windows can read, without those that only the app uses. */
function preferencesForWindows() {
  // Whatever isn't named here goes out to windows, so a new machine setting that they mustn't see
  // has to be taken out on this line.
  const { platformApiServer: _server, systemSidebarAdopted: _adopted, ...machine } = getMachinePreferences().all()
  // The machine's settings are spread last, so they win if both stores use the same name.
  return { ...getWorkspacePreferences().all(), ...machine }
}

/** A full disk, of which the person is told, doesn't stand in the way of a choice. It is written once there is room. */
function choose<Value extends object>(store: SettingsStore<Value>, choice: Partial<Value>) {
  try {
    store.change(choice)
  } catch (error) {
    // Any other failure reaches the caller, so a window doesn't take the choice for saved.
    if (!isDiskFull(error)) throw error
    // Lays just the chosen keys over the settings it is handed, so the others keep their values.
    store.hold((now) => ({ ...now, ...choice }))
  }
}

type SidebarList = 'pinned' | 'unpinned'
/**
 * Takes the place out of both lists before adding it at the end of `to`. Pinning `/x` again when
 * `['/x', '/y']` are pinned gives `['/y', '/x']`: no duplicate, but a new position. `order` stays
 * as it is.
 */
function changeSidebar(place: string, { from, to }: { from: SidebarList; to: SidebarList }) {
  const { sidebarPlaces: places = { pinned: [], unpinned: [], order: [] } } = getMachinePreferences().all()
  const without = (list: readonly string[]) => list.filter((one) => one !== place)
  getMachinePreferences().set('sidebarPlaces', { ...places, [from]: without(places[from]), [to]: [...without(places[to]), place] })
}

/**
 * A computed key widens the schema's type to any string, so the cast restores the exact input name
 * for the client's types.
 */
const setter = <const Input extends string, Value extends z.ZodType>(
  { input: name, value }: Choice<Input, Value>,
  set: (value: z.output<Value>) => void,
) =>
  procedure
    .input(z.object({ [name]: value }) as unknown as z.ZodType<Record<Input, z.output<Value>>, Record<Input, z.input<Value>>>)
    .handler(({ input }) => set(input[name]))

/**
 * Mirrors in types the names that `settersOf` builds at run time. The cast there keeps the
 * compiler from noticing a difference, so change both together.
 */
type SettersOf<Rows> = {
  [Name in keyof Rows & string as Rows[Name] extends { chosen: Choice } ? `set${Capitalize<Name>}` : never]: Rows[Name] extends {
    chosen: Choice<infer Input, infer Value>
  }
    ? ReturnType<typeof setter<Input, Value>>
    : never
}

/** Creates a procedure for each preference that has none in another room. */
function settersOf<Rows extends Preferences>(rows: Rows, set: (name: string, value: unknown) => void) {
  const own = Object.entries(rows).filter(([, { chosen }]) => chosen && !chosen.procedure)
  // A row `theme` becomes `setTheme`, called with `{ theme: 'dark' }`. `choicesOf` in
  // recorded-actions.ts builds the same name to find the call, so if the two differ, changes still
  // work but are no longer recorded.
  return Object.fromEntries(
    own.map(([name, { chosen }]) => [`set${name[0].toUpperCase()}${name.slice(1)}`, setter(chosen!, (value) => set(name, value))]),
  ) as unknown as SettersOf<Rows>
}

export const preferences = {
  get: procedure.handler(preferencesForWindows),
  live: {
    defaultModelURI: procedure.handler(({ signal }) => liveDefaultModelURI(signal)),
    get: procedure.handler(({ signal }) =>
      liveRead({
        changes: [(onChange) => publisher.subscribe('preferences.updated', onChange)],
        read: preferencesForWindows,
        signal,
      }),
    ),
  },
  platformApiServer: procedure.handler(() => ({
    baseUrl: platformApiBaseUrl(),
    server: getMachinePreferences().get('platformApiServer'),
  })),
  /** Sets the platform's server and restarts, because a run never changes its server. Without a value, the build's default is used. */
  setPlatformApiServer: procedure.input(z.object({ server: PlatformApiServerSchema.optional() })).handler(async ({ input }) => ({
    outcome: await relaunchWith(() => getMachinePreferences().change({ platformApiServer: input.server })),
  })),
  noteNewLine: procedure.handler(() => choose(getMachinePreferences(), { hasMadeNewLine: true })),
  noteSentWithNewLineHint: procedure.handler(() => {
    const preferences = getMachinePreferences()
    // Nothing is awaited between reading the count and writing it, so two calls can't both add to
    // the same old number.
    choose(preferences, { sentWithNewLineHint: preferences.get('sentWithNewLineHint') + 1 })
  }),
  /** Adds a folder to the places in the Files sidebar. */
  pinSidebarPlace: procedure
    .input(z.object({ path: z.string().min(1) }))
    .handler(({ input }) => changeSidebar(input.path, { from: 'unpinned', to: 'pinned' })),
  unpinSidebarPlace: procedure
    .input(z.object({ path: z.string().min(1) }))
    .handler(({ input }) => changeSidebar(input.path, { from: 'pinned', to: 'unpinned' })),
  ...settersOf(WORKSPACE_PREFERENCES, (name, value) => choose(getWorkspacePreferences(), { [name]: value })),
  ...settersOf(MACHINE_PREFERENCES, (name, value) => choose(getMachinePreferences(), { [name]: value })),
}
