// An app that keeps starting programs until it is killed: `node killed-app.fixture.ts <user-data folder> <seconds>`.
import { setTimeout as wait } from 'node:timers/promises'
import { setWorkspaceConfig, type WorkspaceConfig } from '../../../base/workspace-config.ts'
import { launchNative } from '../../launch/launch-native.ts'

const [userDataDir, seconds] = process.argv.slice(2)
setWorkspaceConfig({ userDataDir } as WorkspaceConfig)

function start(script: string) {
  void launchNative({ program: '/bin/sh', args: ['-c', script], cwd: '/', env: {}, reach: null, stdout: 'ignore', stderr: 'ignore' })
}

// Has no environment that shows who started it.
start(`exec env -i /bin/sleep ${seconds}`)
console.log('started')
for (;;) {
  // Stays in its group and ignores the request to end.
  start(`trap "" TERM; sleep ${seconds} & wait`)
  await wait(5)
  // Leaves its session and its parent.
  start(`setsid sh -c "sleep ${seconds} & sleep ${seconds}" > /dev/null 2>&1 < /dev/null &`)
  await wait(5)
}
