/*
 * Bundles the sign-in flows of all four accounts for a surface that offers them together.
 */
import {
  useChatGPTConnect,
  useClaudeConnect,
  useGrokConnect,
  useTesselwickConnect,
  type ClaudeConnectFlow,
  type GrokConnectFlow,
} from './connect-hooks.ts'
import type { StartableFlow } from './use-connect-flow.ts'

/** A surface's flows, one for each account that can be connected. */
export type ConnectFlows = Record<'chatgpt' | 'tesselwick', StartableFlow> & { claude: ClaudeConnectFlow; grok: GrokConnectFlow }

/**
 * Calls every hook on each render, in a fixed order, as React's rules require.
 */
export const useConnectFlows = (): ConnectFlows => ({
  chatgpt: useChatGPTConnect(),
  claude: useClaudeConnect(),
  grok: useGrokConnect(),
  tesselwick: useTesselwickConnect(),
})
