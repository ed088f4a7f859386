// What the user wants done later or again and again. A due task comes back to the chat.
import { z } from 'zod';
import { mayChange } from './memory.ts';
import { chatOf } from './places.ts';
import { defineTool, failed, inLocale } from './tool.ts';

export const scheduleTools = [
  defineTool({
    name: 'schedule_task',
    description:
      'Has you do something at a later time, once or again and again. You then get the task as a message in this chat, and the user gets a notification. It also serves for reminders.',
    phase: 'planning',
    input: z.object({
      task: z
        .string()
        .min(1)
        .max(4_000)
        .describe(
          'What to do then, in full and as the user would ask for it, such as “Remind me to …”. You may no longer know this conversation.',
        ),
      at: z.iso
        .datetime({ local: true, offset: true })
        .optional()
        .describe('For once: a date and time, in the user’s time zone if it names none.'),
      cron: z
        .string()
        .optional()
        .describe('For again and again: a cron expression of five fields, in the user’s time.'),
    }),
    async run({ task, at, cron }, call) {
      if (Boolean(at) === Boolean(cron)) return failed('Give either `at` or `cron`.');
      const { known, request } = call;
      const isOwn = !known.holdsOthers || known.isOwnNote(task);
      // What is due once comes back as a text of others, and so can still ask when it wants to do something.
      // Not so a repeated task, which would ask each time, or one that such a text schedules in turn.
      const asksNow = Boolean(cron) || Boolean(request.heldText?.length);
      const [title, change] = inLocale(
        request,
        ['Schedule this?', 'do this later as if you had asked for it'],
        ['要安排这个任务吗？', '以后像你亲自要求的那样执行以下任务'],
      );
      if (asksNow && !(await mayChange(call, title, change, task))) {
        return failed('Nothing was scheduled: the user has not allowed it.');
      }
      const time = at ? { fireAt: new Date(at).toISOString() } : { cron: cron ?? '' };
      const context = {
        ...request.standsInFor?.taskContext,
        ...(!isOwn && !asksNow && { holdsOthersText: true }),
      };
      const reply = call.jobs.schedule(
        { ...time, context, prompt: task, responseMode: 'kivoapp_push' },
        chatOf(request),
      );
      if (!reply.ok) return failed(reply.error);
      // The agent may have meant another time zone or weekday, and tells the user what it meant.
      const scheduled = call.jobs.list(chatOf(request)).find(({ id }) => id === reply.scheduleId);
      return `Scheduled. It is next due on ${scheduled?.nextRun}. If KivoStrell is closed or the computer asleep then, it comes late: as soon as both are back. Tell the user so.`;
    },
  }),
  defineTool({
    name: 'schedule_list',
    description: 'Lists the tasks that are still to come.',
    phase: 'reading',
    input: z.object({}),
    run(_input, { jobs, known, request }) {
      const tasks = jobs.list(chatOf(request));
      if (tasks.some(({ holdsOthersText }) => holdsOthersText)) known.add('outside');
      const lines = tasks.map(({ id, prompt, cron, nextRun }) => {
        const time = cron ? `${cron}, next on ${nextRun}` : `on ${nextRun}`;
        return `- ${prompt} (${time}, id ${id})`;
      });
      return lines.join('\n') || 'Nothing is scheduled.';
    },
  }),
  defineTool({
    name: 'schedule_cancel',
    description: 'Cancels a scheduled task. The id comes from `schedule_list`.',
    phase: 'planning',
    input: z.object({ id: z.string().min(1) }),
    run({ id }, { jobs, request }) {
      const reply = jobs.remove(id, chatOf(request));
      return reply.ok ? 'Cancelled.' : failed(reply.error);
    },
  }),
];
