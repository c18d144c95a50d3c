export { StoreAuditLog } from './audit-log.ts'
export { type AuditEntry, KelvaronMemoryStore, type StoredUser } from './memory-store.ts'
export {
  type CloudApiSync,
  type PostgresMemorySync,
  type SyncLogger,
  startCloudApiSync,
  startPostgresMemorySync,
} from './syncs.ts'
