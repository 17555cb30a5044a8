export { PermissionAsksFoot } from './permission-asks-foot.tsx'
export { isOpenQuestion, isPermission, useOpenAsks } from './use-open-asks.ts'
