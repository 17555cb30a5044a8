import { RowLine } from '../activity-row/index.ts'
import { WorkingMark } from '../working-mark/working-mark.tsx'

export const WAITING_FOR_ANSWER = 'Waiting for your answer'

/** Shown where the agent asked a question, while the question itself is on its card above the reply box. */
export const WaitingRow = () => <RowLine isLive label={WAITING_FOR_ANSWER} mark={<WorkingMark isResting />} />
