/** An agent ends a task by writing this, joined to the task's id. */
export const TASK_DONE_PREFIX = 'TASK_DONE_'
