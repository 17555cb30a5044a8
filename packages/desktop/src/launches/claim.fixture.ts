// One launch in its own process. Prints "first" and whatever later launches pass to it, or prints "handed over" and ends.
import { silentLogger } from '@tesselwick/shared/logger.ts'
import { claimLaunch } from './claim-launch.ts'

const [folder, name, ...given] = process.argv.slice(2)
const claimed = await claimLaunch(
  { folder, name, linkScheme: 'tesselwick', arguments: given, workingFolder: folder },
  { appName: 'Test', logger: silentLogger, run: () => Promise.reject(new Error('Nothing runs here')) },
)
if (claimed.first) {
  console.log('first')
  claimed.launches.on('arguments', (later) => console.log(later.arguments.join(' ')))
  setInterval(() => {}, 1000) // Keeps the process running until it is killed.
} else console.log('handed over')
