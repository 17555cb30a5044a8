import { RowLine } from '../activity-row/index.ts'
import { WorkingMark } from '../working-mark/working-mark.tsx'

export const WAITING_FOR_ANSWER = 'Waiting for your answer'

/** Shown where the agent asked a question, while the question itself is on its card above the reply box. */
export const WaitingRow = () => <RowLine isLive label={WAITING_FOR_ANSWER} mark={<WorkingMark isResting />} />

/** Shown under a message that the agent hasn't read yet, because it is still busy with an earlier one. */
export const BusyRow = () => <RowLine isLive label="Still working on what you asked before" mark={<WorkingMark isResting />} />
