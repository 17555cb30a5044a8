import { statSync } from 'node:fs'
import os from 'node:os'
import type { PermissionSettings, RuleSet } from '@tesselwick/workspace/lib/agent-tools/permissions.ts'
import { mounts } from '@tesselwick/workspace/lib/files/mount-table.ts'
import { hearDisks, silentPlaces } from '../../base/disks/silent-disks.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { toldFile } from '../places/told-folders.ts'
import { readPermissionSettings } from '../settings.ts'
import { rulesFor } from './folder-rules.ts'

/** What holds for every chat: the settings, and the rules that they make. */
export type StandingRules = { settings: PermissionSettings; rules: RuleSet }

let standing: (StandingRules & { madeOf: MadeOf; at: number }) | undefined

/** Nothing tells that other programs have changed a link on the way to a rule's folder, or have made a new place for passwords. */
const LOOK_AGAIN_MS = 5000

/**
 * The same object until the settings, the known folders or the disks change. Making rules takes many milliseconds, so ask for these wherever
 * thousands of files are judged one by one. Throws like `readPermissionSettings`.
 */
export async function standingRules(): Promise<StandingRules> {
  if (standing && Math.abs(Date.now() - standing.at) < LOOK_AGAIN_MS && isStill(standing.madeOf)) return standing
  await hearDisks()
  const madeOf = whatRulesAreMadeOf()
  const { settings } = madeOf
  standing = { settings, rules: rulesFor({ settings }), madeOf, at: Date.now() }
  return standing
}

/** For a change that can lead links elsewhere. */
export const makeRulesAnew = (): void => void (standing = undefined)

/** How long the list of disks counts. Commands can move ten thousand files, and reading it for each would take longer than all the rest. */
const SAME_DISKS_MS = 100
let disks: { all: ReturnType<typeof mounts>; readAt: number } | undefined
function disksNow() {
  const now = performance.now()
  if (!disks || now - disks.readAt > SAME_DISKS_MS) disks = { all: mounts(), readAt: now }
  return disks.all
}

const isStill = (madeOf: MadeOf) => Object.entries(whatRulesAreMadeOf()).every(([part, now]) => madeOf[part as keyof MadeOf] === now)

type MadeOf = ReturnType<typeof whatRulesAreMadeOf>

function whatRulesAreMadeOf() {
  const told = statSync(toldFile(), { bigint: true, throwIfNoEntry: false })
  return {
    settings: readPermissionSettings(),
    workspace: getWorkspaceConfig(),
    home: os.homedir(),
    knownFolders: [told?.ino, told?.ctimeNs].join(),
    disks: disksNow(),
    silentDisks: silentPlaces().join('\0'),
  }
}
