// The events that the shell and the main process write to an app's logs.

export type LifecycleEvent =
  | { event_type: 'created'; version: number; contentHash: string }
  | {
      event_type: 'installed';
      version: number;
      installer: 'user' | 'auto';
      duration_ms?: number;
    }
  | {
      event_type: 'updated';
      version: number;
      delta: string;
      previousHash: string;
      newHash: string;
    }
  | { event_type: 'crashed'; error: string; signature?: string; recovered: boolean }
  | { event_type: 'deleted'; reason: string };

export type FeedbackEvent =
  | { event_type: 'user_report'; issue: string; signature?: string; note?: string }
  | {
      event_type: 'debug_attempt';
      signature: string;
      fix: string;
      attempt: number;
      result: string;
      /** The agent's operation; overrides the log line's own source. */
      source?: 'debug' | 'monitor';
    }
  | {
      event_type: 'debug_result';
      signature: string;
      result: 'resolved' | 'failed' | 'partial';
      version?: number;
      notes?: string;
    }
  | { event_type: 'ai_assumption'; topic: string; assumption: string; confidence: number }
  | {
      event_type: 'sandbox_observer';
      category:
        | 'authoring'
        | 'bridge'
        | 'app_fs'
        | 'host_fs'
        | 'host_process'
        | 'host_network'
        | 'permission'
        | 'runtime_console'
        | 'runtime_diagnostic'
        | 'runtime_visual'
        | 'tool_broker';
      action: string;
      status: 'ok' | 'error';
      run_id?: string;
      detail: Record<string, unknown>;
    }
  | {
      event_type: 'mcp_public_expose_audit';
      decision: 'approved' | 'denied';
      external_client_hint?: string;
      provider_names: string[];
      tool_count: number;
      publisher_name?: string;
      publisher_trust_level?: 'verified' | 'community' | 'unknown';
    };

/** One finding of a static scan. */
export interface ViolationEntry {
  label: string;
  count: number;
  severity?: 'error' | 'warning' | 'info';
}

/** One occurrence of a runtime error. */
export interface ErrorSample {
  kind: 'js_error' | 'promise_rejection' | 'csp_violation';
  message: string;
  category?: string;
  severity?: 'info' | 'warning' | 'error';
  /** The address of the script or page. */
  url?: string;
  line?: number;
  col?: number;
  stack?: string;
  /** Thrown in a trial copy: it says nothing about the health of the app that the user has. */
  isTrial?: true;
  /** Thrown while the user saw the main copy: it says nothing about an edit, which is in the branch. */
  isOfMain?: true;
  /** The next three fields are set for content security policy violations. */
  directive?: string;
  blockedURL?: string;
  resourceType?: string;
}

export type AppHealthStatus = 'healthy' | 'degraded' | 'crashed';

export interface AppHealth {
  status: AppHealthStatus;
  lastCheckTs: string;
  /** Counts individual occurrences, not folded log entries. */
  errorCount1h: number;
  errorCount24h: number;
  /** Script errors of the last day that occurred at least five times within a minute. */
  crashCount: number;
  lastError?: { message: string; ts: string; signature: string };
}

export interface HealthChangeEvent {
  appId: string;
  /** "unknown" until the first health check since start-up. */
  previous: AppHealthStatus | 'unknown';
  current: AppHealthStatus;
  snapshot: AppHealth;
}
