/*
 * Draws the notice row for each listed state of a chat's model. A state names a scenario, whose
 * data is read into a status, and the notice is made from that status. These are the functions
 * from the app's model code, so a change to them shows here too. The row's action does nothing.
 */
import { ModelNoticeRow } from '../../../common/models/picker/notice/model-notice-row.tsx'
import { noticeFor } from '../../../common/models/notice/model-notice.ts'
import { modelStatusScenarios } from '../../../common/models/notice/model-status-scenarios.ts'
import { readModelStatus } from '../../../common/models/notice/model-status.ts'
import { DebugState } from '../debug-state.tsx'
import { Lead } from '../lead.tsx'
import { modelNoticeStates, type ModelNoticeState } from './notices-states.ts'

/**
 * Each `px` sets the width of a box around the row and is also its React key, so the widths must
 * differ.
 */
const WIDTHS = [
  { label: 'Narrowest', px: 300 },
  { label: 'Usual', px: 656 },
] as const

export const ModelNotices = () => (
  <>
    <Lead>
      The row above the composer for each state the chosen model can be in, at its narrowest and at its usual width. States with nothing to
      say show no row.
    </Lead>
    {modelNoticeStates.map((state) => (
      <ModelNoticeAtWidths key={state.id} {...state} />
    ))}
  </>
)

function ModelNoticeAtWidths({ id, label, scenario }: ModelNoticeState) {
  const status = readModelStatus(modelStatusScenarios[scenario])
  // Without a notice the state still gets its heading and says "No row.", so it can be found by
  // its address.
  const notice = noticeFor(status)
  return (
    <DebugState className="grid gap-2" id={id}>
      <h2 className="flex items-baseline gap-2 font-semibold">
        {label}
        <code className="text-xs font-normal text-muted-foreground">{status.kind}</code>
      </h2>
      {notice ? (
        <div className="flex flex-wrap gap-6">
          {WIDTHS.map(({ label: width, px }) => (
            <figure className="grid gap-1" key={px}>
              <figcaption className="text-xs text-muted-foreground">
                {width}, {px}px
              </figcaption>
              <div style={{ width: px }}>
                <ModelNoticeRow notice={notice} onAction={() => {}} />
              </div>
            </figure>
          ))}
        </div>
      ) : (
        <p className="text-muted-foreground">No row.</p>
      )}
    </DebugState>
  )
}
