import { appCall, appRead, appResources, appTool, appTools } from './calling/calls.ts'
import { appRequest } from './calling/requests.ts'
import { appAccount, appCatalog, appGuide, appIcon, appList, appNew, appSetup, appTest } from './setting-up/set-up-commands.ts'

/** The `tesselwick app` commands, by which the agent uses the workspace's apps and sets them up. */
export const appCapabilities = [
  appList,
  appCatalog,
  appNew,
  appSetup,
  appGuide,
  appIcon,
  appAccount,
  appTest,
  appTools,
  appTool,
  appCall,
  appRequest,
  appResources,
  appRead,
] as const
