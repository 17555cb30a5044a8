/*
 * Shows every tool's sample calls in the state chosen by the tab. The tabs share one component,
 * which reads the current tab and passes it down as the call state, while SAMPLE_SERVICES answers
 * what the rows ask of their surroundings.
 */
import type { ToolName } from '@tesselwick/workspace/lib/agent-tools/tools/tool-schemas.ts'
import { TranscriptServicesContext } from '../../../../common/chats/contexts.ts'
import { DebugState, useDebugTab } from '../../debug-state.tsx'
import { Lead } from '../../lead.tsx'
import { TabbedPage } from '../../tabbed-page.tsx'
import { Calls, SAMPLE_SERVICES } from './calls.tsx'
import { TOOL_TITLES, toolCallsTabs, toolCallStateId, type CallState } from './tool-calls-states.ts'

function CallsTab() {
  // The cast relies on this page's tab ids being the call states themselves.
  const state = useDebugTab('tool-calls') as CallState
  return (
    <TranscriptServicesContext value={SAMPLE_SERVICES}>
      <Lead>What a chat shows of each tool’s calls, opened.</Lead>
      {Object.entries(TOOL_TITLES).map(([tool, title]) => (
        <DebugState
          className="grid max-w-(--transcript-column) grid-cols-[minmax(0,1fr)] gap-2"
          id={toolCallStateId(state, tool)}
          key={tool}
        >
          <h2 className="flex items-baseline gap-2 font-semibold">
            {title}
            <code className="font-mono text-xs font-normal text-muted-foreground">{tool}</code>
          </h2>
          <Calls state={state} tools={[tool as ToolName]} />
        </DebugState>
      ))}
    </TranscriptServicesContext>
  )
}

/**
 * Each tab id leads to the same component, so a state added to toolCallsTabs gets its tab without
 * a change here.
 */
const TABS = Object.fromEntries(toolCallsTabs.map(({ id }) => [id, CallsTab]))

/** The calls of every tool, by their state. */
export const ToolCallsScreen = () => <TabbedPage pageId="tool-calls" tabs={TABS} />
