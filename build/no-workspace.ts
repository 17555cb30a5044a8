import { setWorkspaceConfig } from '@tesselwick/workspace/lib/workspace-config.ts'

// Files of tests that share a process: what one of them opened would be the next one's workspace.
setWorkspaceConfig(undefined)
