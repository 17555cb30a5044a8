import { RowLine } from '../activity-row/index.ts'
import { WorkingMark } from '../working-mark/working-mark.tsx'

export const WAITING_FOR_ANSWER = 'Waiting for your answer'

/** Stands where the agent asked, for as long as the question itself is on its card over the reply box. */
export const WaitingRow = () => <RowLine isLive label={WAITING_FOR_ANSWER} mark={<WorkingMark isResting />} />
