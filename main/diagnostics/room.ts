import type { Desktop } from '@tesselwick/desktop/types/desktop.ts'
import type { Room } from '../room.ts'
import { actionLog } from './activity/action-log.ts'
import { activityList } from './activity/command.ts'
import { activityProcedures } from './activity/procedures.ts'
import { watchPages } from './faults/watch-pages.ts'
import { pendingProblems } from './pending-problems/procedures.ts'
import { reportProcedures } from './reports/procedures.ts'

/** What tells what happened: to the person, and to the makers where the person wants that. */
export const diagnosticsRoom = ({ desktop }: { desktop: () => Desktop | undefined }) =>
  ({
    procedures: {
      activity: activityProcedures({ system: () => desktop()?.capabilities.system }),
      problems: { ...pendingProblems, ...reportProcedures({ system: () => desktop()?.capabilities.system }) },
    },
    capabilities: [activityList],
    starts: () => void watchPages(),
    leaving: () => [{ name: 'action log', withinMs: 500, run: () => actionLog().close() }],
  }) satisfies Room
