export { StoreAuditLog } from './audit-log.ts'
export { type CloudApiSync, startCloudApiSync } from './cloud-sync.ts'
export { type AuditEntry, KelvaronMemoryStore, type StoredUser } from './memory-store.ts'
