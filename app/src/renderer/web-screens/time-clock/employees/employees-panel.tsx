import { useEffect, useState } from 'react';
import { useLocation, useNavigate } from 'react-router';
import { HeaderActions, Switch, Table, useDialogSubject, UserText, type Column } from '../../kit/index.ts';
import { useI18n, useRead } from '../../runtime/index.ts';
import { byName, formatMinutes, formatPhone } from '../format.ts';
import { joined } from '../../../words/figures.ts';
import { TimeClockLoaded } from '../parts.tsx';
import type { TimeClockEmployee } from '../records.ts';
import { timeClock } from '../routes.ts';
import { t } from '../words.ts';
import { EmployeeSheet } from './employee-sheet.tsx';

export function EmployeesPanel() {
  const { lang } = useI18n();
  const [showsAll, showAll] = useState(false);
  const status = showsAll ? 'all' : 'active';
  const employees = useRead(status, async () => (await timeClock.employees(status)).sort(byName));
  const [open, setOpen] = useDialogSubject<{ employee?: TimeClockEmployee }>();

  // the button "Add employees" on the tab "Today" leads here, and the dialog then opens once
  const { state, pathname } = useLocation();
  const navigate = useNavigate();
  const isAsked = Object(state).add === true;
  useEffect(() => {
    if (!isAsked) return;
    setOpen({});
    void navigate(pathname, { replace: true });
  }, [isAsked]);

  const hours = ({ month_minutes }: TimeClockEmployee) => formatMinutes(month_minutes, lang);
  const columns: Column<TimeClockEmployee>[] = [
    { id: 'name', label: t('name'), cell: ({ name }) => <UserText text={name} /> },
    { id: 'role', label: t('role'), cell: ({ title }) => <UserText text={title} /> },
    {
      id: 'phone',
      label: t('phone'),
      cell: ({ phone }) => <span className="web-ltr">{formatPhone(phone)}</span>,
    },
    { id: 'hours', label: t('monthHours'), num: true, cell: hours },
  ];
  if (showsAll)
    columns.splice(3, 0, {
      id: 'status',
      label: t('status'),
      cell: ({ isActive }) => (isActive ? t('active') : <span className="muted">{t('inactive')}</span>),
    });

  return (
    <>
      <HeaderActions>
        <button type="button" className="primary" onClick={() => setOpen({})}>
          {t('addEmployee')}
        </button>
      </HeaderActions>
      <div className="web-toolbar">
        <span className="web-end">
          <Switch label={t('showInactive')} checked={showsAll} onChange={showAll} />
        </span>
      </div>
      <TimeClockLoaded read={employees}>
        {(rows) =>
          rows.length ? (
            <Table
              label={t('employees')}
              columns={columns}
              rows={rows}
              onOpen={(employee) => setOpen({ employee })}
              narrowRow={{
                title: ({ name }) => <UserText text={name} />,
                sub: ({ title, isActive }) => joined(title, !isActive && t('inactive')),
                trail: hours,
              }}
            />
          ) : (
            <p className="empty">{t('emptyEmployees')}</p>
          )
        }
      </TimeClockLoaded>
      {open && (
        <EmployeeSheet
          key={open.employee?.id ?? 'new'}
          employee={employees.data?.find(({ id }) => id === open.employee?.id) ?? open.employee}
          onClose={() => setOpen(undefined)}
          onSaved={(created) => {
            setOpen(created && { employee: created });
            void employees.reload({ quiet: true });
          }}
        />
      )}
    </>
  );
}
