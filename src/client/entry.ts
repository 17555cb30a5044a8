import '@tesselwick/desktop/page/trusted-types.ts'
import './style.css'
import { start } from './start.tsx'

start()
