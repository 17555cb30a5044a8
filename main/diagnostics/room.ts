import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import { CAPTURES_HOST } from '../../src/shared/app-files.ts'
import type { Room } from '../room.ts'
import { openedActionLog } from './activity/action-log.ts'
import { activityList } from './activity/command.ts'
import { activityProcedures } from './activity/procedures.ts'
import { followSharing } from './activity/sharing.ts'
import { createCapturesHost } from './captures/captures-host.ts'
import { captureProcedures } from './captures/procedures.ts'
import { cleanEarlierRecords } from './earlier-records.ts'
import { instanceFacts } from './instance-facts.ts'
import { removeOwnMarker } from './last-session/session-marker.ts'
import { pendingProblems } from './pending-problems/procedures.ts'
import { reportProcedures } from './reports/procedures.ts'
import type { GuestBinder } from '../guests/guest-binders.ts'
import { faultGate } from './faults/fault-gate.ts'
import { logProcessGone } from './faults/process-gone.ts'

type RoomServices = { desktop: () => Desktop | undefined; userDataDir: () => string }

/** Records and reports what happened in the app: for the person, and for its makers if the person agrees. */
export const diagnosticsRoom = ({ desktop, userDataDir }: RoomServices) =>
  ({
    procedures: {
      activity: activityProcedures({ system: () => desktop()?.capabilities.system }),
      debug: { instance: instanceFacts },
      captures: captureProcedures({ windows: () => desktop()?.windows.list() ?? [] }),
      problems: { ...pendingProblems, ...reportProcedures({ system: () => desktop()?.capabilities.system, userDataDir }) },
    },
    capabilities: [activityList],
    hosts: { [CAPTURES_HOST]: createCapturesHost() },
    eachPage: [watchPage],
    follows(run) {
      const ends = [followSharing(run.workspaceConfig), cleanEarlierRecords(run)]
      return () => ends.forEach((end) => end())
    },
    leaving: () => [
      { name: 'session marker', withinMs: 100, run: removeOwnMarker },
      { name: 'action log', withinMs: 500, run: () => openedActionLog()?.close() },
    ],
  }) satisfies Room

/** Records when the process of a web page ends. Only the host of its address is kept. */
const watchPage: GuestBinder = ({ guest }) => {
  guest.on('crashed', (end) => {
    const host = URL.parse(guest.state().address)?.host ?? ''
    const line = `The process of a page of ${host || 'no site'} ended (${end.reason}, ${end.exitCode})`
    logProcessGone(faultGate, end, { line, type: 'PageGone', value: 'The process of a browser page ended', data: { host } })
  })
}
