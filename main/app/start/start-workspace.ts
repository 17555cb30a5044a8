import type { Server } from 'node:http'
import { closeWorkspaceDb } from '@tesselwick/workspace/lib/database/workspace-db.ts'
import { whenWorkspaceHasPhone } from '@tesselwick/workspace/lib/devices/phone/workspace-phone.ts'
import { startDeviceStatus, type DeviceStatusKeeper } from '@tesselwick/workspace/lib/devices/status-file.ts'
import { untilDiskAnswers } from '@tesselwick/workspace/lib/files/answering-disks.ts'
import { workspaceLayout } from '@tesselwick/workspace/lib/files/workspace-layout.ts'
import type { DeviceId } from '@tesselwick/workspace/lib/ids/device-id.ts'
import {
  countRunningAgents,
  createWorkspaceActor,
  type WorkspaceActor,
  type WorkspaceActorInput,
} from '../../agent/session/workspace-actor.ts'
import { startAfterTurn } from '../../agent/after-turn/start-after-turn.ts'
import { startRun, type RunFollower } from '../../agent/session/start-run.ts'
import { createEndOfTurnNote } from '../../agent/link-check/end-of-turn-note.ts'
import { createTurnStages } from '../../agent/turn-stages.ts'
import { chatPathServices } from '../rpc/chat-paths.ts'
import { reportMissedTaskEnds } from '../../agent/tasks/reports/untold-ends.ts'
import { interruptTasksForQuit } from '../../agent/tasks/start-tasks.ts'
import { timeBootStep, timeBootStepSync } from '../../base/boot-steps.ts'
import { followMovedBefore } from '../../base/files/moves.ts'
import { getWorkspaceConfig } from '../../base/workspace-config.ts'
import { beginClosed } from '../../permissions/begin-closed.ts'
import type { Room } from '../../room.ts'
import { createAIGatewayApp } from '../../providers/proxy/gateway-app.ts'
import { openBookmarks } from '../bookmarks/bookmarks.ts'
import { applyDraftOpsInMain, openDrafts, watchDrafts } from '../drafts/drafts.ts'
import { ROOMS } from '../rooms.ts'
import { getAppWindows, hasAppWindows } from '../windows/current-windows.ts'
import { keepIdentityCopy } from '../workspaces/damaged-identity.ts'
import { followAttached } from '../../uploads/attached-things.ts'
import { getWorkspacePreferences } from '../workspaces/preferences.ts'
import { getResolvedWorkspace, markRunStarted, type StartedRun } from '../workspaces/run.ts'
import { askedDraftServices } from './asked-draft-services.ts'
import { startSendingAskedDrafts } from './asked-drafts.ts'
import { askMacRegion } from '../windows/page/system-region.ts'
import { adoptFinderViewOnce } from './finder-view.ts'
import { chooseLaunchDeviceId, describeLaunchDevice } from './launch-device.ts'
import { settleInterruptedSends } from './interrupted-sends.ts'
import { openStores, type OpenStores } from './open-stores.ts'
import { endUpgradeProgress } from './upgrade-progress.ts'
import { upgradeOpenedWorkspace } from './upgrade-workspace.ts'
import { workspaceConfigFor } from './workspace-config.ts'

const rooms: readonly Room[] = ROOMS

function setupBridge(server: Server): () => void {
  const ends = rooms.flatMap(({ upgrades }) => upgrades?.(server) ?? [])
  return () => ends.forEach((end) => end())
}

type StartedWorkspace = Pick<StartedRun, 'workspaceConfig' | 'workspaceRef'>

export type StartServices = {
  /** Creates the manager of the workspace's agents. Tests pass a simple one. */
  createActor: (input: WorkspaceActorInput) => WorkspaceActor
  startBrowserExtensions: () => void
  /** Notifies the person when a chat comes to rest. Returns a function that stops it. */
  startAgentCompletionNotifications: (started: StartedWorkspace) => () => void
  /** Settles once the first window has what it needs. Anything that reads all chats waits for this. */
  firstWindow: Promise<unknown>
  /** Further followers of the agents' turns, started in the last step. */
  followers: readonly RunFollower[]
}

type WorkspaceStart = {
  /** Starts the workspace. All callers share one start. After a failure, the next call tries again. */
  startWorkspace: () => Promise<void>
  /** How many agents are in a turn. */
  countRunningAgents: () => number
  /** Stops every turn and finishes every write, before the app ends. */
  close: () => Promise<void>
  /** Records that this computer's app is closed. Must be the very last step of a quit. */
  sayClosed: () => Promise<void>
}

/** Creates everything that works on an open workspace without a window. */
export function createWorkspaceStart(services: Partial<StartServices> = {}): WorkspaceStart {
  const { createActor = createWorkspaceActor, followers = [] } = services
  const stages = createTurnStages({ endOfTurnNote: createEndOfTurnNote(chatPathServices), hooks: [reportMissedTaskEnds()] })
  let starting: Promise<void> | undefined
  /** Kept after a failed start, because a second actor or writer would conflict with the first. */
  let made: { deviceId: DeviceId; actor: WorkspaceActor; stores?: OpenStores } | undefined
  let hasBegunClosed = false
  let status: DeviceStatusKeeper | undefined
  /** Functions that stop what the last start began to follow. */
  let stops: (() => void)[] = []
  const stopAll = () => stops.splice(0).forEach((stop) => stop())

  async function makeActor(deviceId: DeviceId): Promise<StartedWorkspace> {
    if (!made) {
      const input = { ...workspaceConfigFor(deviceId), stages, aiGatewayApp: createAIGatewayApp(), setupBridge }
      made = { deviceId, actor: createActor(input) }
    }
    const { actor } = made
    made.stores ??= await openStores(actor.workspaceConfig, services.firstWindow)
    return { workspaceConfig: actor.workspaceConfig, workspaceRef: actor }
  }
  const afterTurn: RunFollower = ({ workspaceRef }) =>
    startAfterTurn({
      workspaceRef,
      stages,
      maySuggest: () => getWorkspacePreferences().get('suggestNextMessage') !== false,
      watched: () => hasAppWindows() && getAppWindows().list().length > 0,
    })
  const countRunning = () => (made ? countRunningAgents(made.actor) : 0)

  async function start() {
    try {
      const deviceId = await timeBootStep('chooseDeviceId', () => made?.deviceId ?? chooseLaunchDeviceId())
      void describeLaunchDevice(deviceId)
      if (!made) await timeBootStep('upgradeWorkspace', () => upgradeOpenedWorkspace(deviceId))
      keepIdentityCopy(getResolvedWorkspace())
      // Comes before anything that can fail, so that people can write even if the rest doesn't start.
      await timeBootStep('openDrafts', () => openDrafts(deviceId))
      const started = await timeBootStep('createWorkspaceActor', () => makeActor(deviceId))
      if (getResolvedWorkspace().isFirstTimeHere && !hasBegunClosed) await beginClosed()
      hasBegunClosed = true
      await timeBootStep('serveBookmarks', () => openBookmarks(deviceId))
      await timeBootStep('adoptFinderView', () => adoptFinderViewOnce())
      void askMacRegion()
      stops.push(settleInterruptedSends({ apply: applyDraftOpsInMain, watch: watchDrafts }), followAttached(watchDrafts))
      timeBootStepSync('startBrowserExtensions', () => services.startBrowserExtensions?.())
      timeBootStepSync('startDeviceStatus', () => {
        const ended = new AbortController()
        const { devicesDir } = workspaceLayout(started.workspaceConfig.rootDir)
        const phone = whenWorkspaceHasPhone({ devicesDir, signal: ended.signal })
        status = startDeviceStatus({ countBusy: async () => countRunning(), deviceId, phone })
        stops.push(() => ended.abort())
      })
      timeBootStepSync('startSendingAskedDrafts', () => {
        const tools = askedDraftServices(started)
        stops.push(startSendingAskedDrafts({ ...tools, apply: applyDraftOpsInMain, deviceId, watch: watchDrafts }))
      })
      timeBootStepSync('startAgentCompletionNotifications', () =>
        stops.push(services.startAgentCompletionNotifications?.(started) ?? (() => {})),
      )
      timeBootStepSync('startRun', () =>
        stops.push(startRun(started, [afterTurn, ...rooms.flatMap(({ follows }) => follows ?? []), ...followers])),
      )
      void followMovedBefore()
      markRunStarted(started)
    } catch (error) {
      // The next start creates these again, and with two of each, a draft would be sent twice.
      stopAll()
      status?.close()
      throw error
    } finally {
      endUpgradeProgress()
    }
  }

  return {
    startWorkspace: () =>
      (starting ??= start().catch((error: unknown) => {
        starting = undefined
        throw error
      })),
    countRunningAgents: countRunning,
    async close() {
      stopAll()
      made?.stores?.close()
      // News that agents haven't heard yet is left for them in their chats.
      if (made) await interruptTasksForQuit(made.actor)
      await made?.actor.close()
      closeWorkspaceDb()
    },
    async sayClosed() {
      if (!status) return
      await untilDiskAnswers(getWorkspaceConfig().rootDir)
      status.close()
    },
  }
}
