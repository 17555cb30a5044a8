import { setWorkspaceConfig } from '@tesselwick/workspace/lib/workspace-config.ts'

// Test files may share a process. Otherwise the workspace that one of them opened would stay open for the next.
setWorkspaceConfig(undefined)
